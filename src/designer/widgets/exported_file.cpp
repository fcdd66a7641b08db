/*
 * Writes the content through a file replacement and returns an empty string on success, else a
 * reason to show.
 */
#include "designer/widgets/exported_file.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "platform/file_replacement.h"

#include <QCoreApplication>

namespace GuiLib {

QString writeExport(const QString &path, const QByteArray &content, std::optional<QFile::Permissions> permissions)
{
    if (!ZECore::FileHandler::isReachable(ZECore::folderOf(path)))
        return QCoreApplication::translate("GuiLib::ExportedFile", "Its folder does not exist or does not answer");
    platform::FileReplacement file(path);
    if (!file.open(QIODevice::WriteOnly))
        return file.errorString();
    if (permissions)
        file.setPermissions(*permissions);
    // The order matters: commit() is reached only when all bytes were written and flushed. A short
    // write counts as a failure.
    return file.write(content) == content.size() && file.flush() && file.commit() ? QString() : file.errorString();
}

} // namespace GuiLib
