// Reading XMP without losing texts in two languages, which need a third item (see foundation/metadata/xmp_languages.h). Other
// code of the library serializes these packets, so the item has to stay: it is the default's text once more, marked as being in
// an undetermined language. These functions add it where the two texts differ. There is no Qt here, because the program
// NevaroXmpReader uses them too.
#pragma once

#include <memory>
#include <string>
#include <string_view>

struct _Xmp;
struct _XmpFile;

namespace ZECore {

using XmpPointer = std::unique_ptr<_Xmp, bool (*)(_Xmp *)>;

// Null for bytes that are no XMP.
XmpPointer parsePacket(std::string_view packet);

// The packet of an open file, with what the library adds to it from older kinds of metadata; null when there is none.
XmpPointer packetOfFile(_XmpFile *file);

// True when both packets hold the same texts in the same places, in whatever order. The library gives them another one in files.
bool holdSameTexts(_Xmp *, _Xmp *);

// Sets the text of one language and leaves the others as they are.
bool setTextInLanguage(_Xmp *packet, const std::string &schema, const std::string &property, const std::string &generic,
                       const std::string &language, const std::string &text);

} // namespace ZECore
