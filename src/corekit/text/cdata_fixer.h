#pragma once

#include <QString>

namespace ZECore {

// \ -> \\   CR -> \r   ]]> -> ]]\>   other forbidden characters -> \x001F
struct CDATAFixer {
    static QString encodeCDATASection(const QString &), decodeCDATASection(const QString &);
};

} // namespace ZECore
