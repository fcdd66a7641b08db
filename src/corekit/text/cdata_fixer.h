#pragma once

#include <QString>

namespace ZECore {

// Texts safe inside one CDATA section, and back: exact inverses, whatever the text holds.
//   \ -> \\   CR -> \r   ]]> -> ]]\>   other characters that XML cannot hold -> \x001F
struct CDATAFixer
{
    static QString encodeCDATASection(const QString &);
    static QString decodeCDATASection(const QString &);
};

} // namespace ZECore
