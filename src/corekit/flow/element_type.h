#pragma once

#include <QString>

namespace ZECore {

// The types of elements and connections that code has rules for: element_types.inc lists them, spelt like the value of the field
// "Type". A flow may hold other types too: plug-ins and script packages bring their own.
enum class ElementType {
#define TYPE(name) name,
#include "corekit/flow/element_types.inc"
#undef TYPE
};

// The text that stands for the type in flows and tickets.
QString elementTypeText(ElementType type);

} // namespace ZECore
