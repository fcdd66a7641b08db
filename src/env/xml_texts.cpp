/*
 * Defines each constant that the two headers declare, by reading the same lists with another TEXT.
 */
#include "env/xml_key.h"
#include "env/xml_values.h"

namespace ZECore {

#define TEXT(constant, text) const QString XMLKey::constant = QStringLiteral(text);
#include "env/xml_keys.inc"
#undef TEXT

#define TEXT(constant, text) const QString XMLValues::constant = QStringLiteral(text);
#include "env/xml_values.inc"
#undef TEXT

} // namespace ZECore
