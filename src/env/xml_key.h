#pragma once

#include <QString>

namespace ZECore {

// The names of XML elements and attributes, as files and messages hold them: xml_keys.inc lists them, and no code spells one
// itself. Compared whole and with regard to case.
class XMLKey
{
public:
#define TEXT(constant, text) static const QString constant;
#include "env/xml_keys.inc"
#undef TEXT
};

} // namespace ZECore
