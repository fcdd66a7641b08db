// Takes clean absolute paths apart by their text. QFileInfo does the same at many times the cost, which shows on every hop of a
// job.
#pragma once

#include <QString>

namespace ZECore {

// "/in" for "/in/a.pdf", and "/" for "/a.pdf".
inline QString folderOf(const QString &path)
{
    const qsizetype slash = path.lastIndexOf(u'/');
    return path.left(slash == 0 ? 1 : std::max<qsizetype>(slash, 0));
}

// "a.pdf" for "/in/a.pdf".
inline QString fileNameOf(const QString &path)
{
    return path.mid(path.lastIndexOf(u'/') + 1);
}

} // namespace ZECore
