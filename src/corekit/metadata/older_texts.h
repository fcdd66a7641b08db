#pragma once

#include "corekit/metadata/picture_tags.h"

namespace ZECore {

// Adds the texts of IPTC and EXIF that the XMP library passes over, because they have foreign letters and no mark that tells how
// these are encoded.
QByteArray withOlderTexts(const QByteArray &packet, const PictureTags &);

} // namespace ZECore
