#pragma once

#include <QString>

namespace ZECore {

// The names of XML elements and attributes, as files and messages hold them; xml_keys.inc lists them. They are compared whole and
// with regard to case. What many readers of a flow need is asked of the model (FlowObject::sourceId, FlowObject::is), so that its
// name is spelt in one place. A name that only one reader or writer knows may stand there as a literal.
class XMLKey
{
public:
#define TEXT(constant, text) static const QString constant;
#include "env/xml_keys.inc"
#undef TEXT
};

} // namespace ZECore
