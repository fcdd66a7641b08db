#pragma once

#include <QString>

namespace ZECore {

// The values that go with XMLKey, and the settings keys (UP_...): xml_values.inc lists them.
class XMLValues
{
public:
#define TEXT(constant, text) static const QString constant;
#include "env/xml_values.inc"
#undef TEXT
};

} // namespace ZECore
