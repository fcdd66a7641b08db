/*
 * Collects a file in pieces of 64 KB until a read gives nothing, and refuses it once it passes the
 * limit. An empty file gives an empty array, which differs from the missing result of a failure.
 */
#include "supportkit/base/whole_file.h"

#include "corekit/files/file_handler.h"
#include "platform/regular_file.h"
#include "supportkit/environment/framework_environment.h"

using namespace Qt::StringLiterals;

// A file in /proc or a growing one tells no size that could be relied on.
std::optional<QByteArray> readWholeFile(const QString &path, BaseFrameworkEnvironment &environment)
{
    constexpr qint64 pieceSize = 64 * 1024;
    constexpr qint64 largestFile = 256 * 1024 * 1024;
    platform::RegularFile file(path);
    if (!ZECore::FileHandler::openToRead(file, environment.log()))
        return std::nullopt;
    QByteArray content;
    for (QByteArray piece = file.read(pieceSize); !piece.isEmpty(); piece = file.read(pieceSize)) {
        content += piece;
        // The stated size stops a large file after its first piece. The collected size catches one
        // that states too little, such as 0.
        if (qMax(file.size(), content.size()) > largestFile) {
            environment.throwException(u"The file '%1' is too large to be read as a whole"_s.arg(path));
            return std::nullopt;
        }
    }
    // The loop ends the same way at the end of the file and after a failed read; only error()
    // tells them apart.
    if (file.error() != QFile::NoError)
        return std::nullopt;
    return content;
}
