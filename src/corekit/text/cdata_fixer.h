#pragma once

#include <QString>

namespace ZECore {

// Texts safe inside one CDATA section, and back: exact inverses, whatever the text holds.
//   \ -> \\   CR -> \r   ]]> -> ]]\>   other characters that XML cannot hold -> \x001F
struct CDATAFixer
{
    static QString encodeCDATASection(const QString &);
    static QString decodeCDATASection(const QString &);

    // False for a text of which XML can hold every character.
    static bool isNeededFor(const QString &);
};

} // namespace ZECore
