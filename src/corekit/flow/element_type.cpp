/*
 * Gives an element type its text, with the type's number as the index; table and enum come from
 * the same list, so their orders agree.
 */
#include "corekit/flow/element_type.h"

namespace ZECore {

QString elementTypeText(ElementType type)
{
    static const QString texts[] = {
#define TYPE(name) QStringLiteral(#name),
#include "corekit/flow/element_types.inc"
#undef TYPE
    };
    return texts[int(type)];
}

} // namespace ZECore
