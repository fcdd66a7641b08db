#include "corekit/flow/file_filter.h"

namespace ZECore {

QStringList fileTypePatterns(const QString &entry)
{
    const qsizetype open = entry.indexOf(u'('), close = entry.lastIndexOf(u')');
    if (open < 0 || close < open)
        return {entry == u"folder" ? QStringLiteral("*/") : entry};
    return entry.mid(open + 1, close - open - 1).split(u';', Qt::SkipEmptyParts);
}

} // namespace ZECore
