/*
 * Carries out what the user asks of files in the panes: putting them on the clipboard, deleting
 * them and making folders. The last two are coroutines: they look at the disk in the background,
 * ask or tell the user on return, and hand the outcome to the caller through a future. Names and
 * paths are taken by value there, because the caller's strings may be gone once the coroutine is
 * suspended.
 */
#include "designer/monitoring/file_commands.h"

#include "corekit/files/file_handler.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/widgets/background.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/file_copier.h"
#include "designer/widgets/tones.h"

#include <QClipboard>
#include <QDir>
#include <QFontMetrics>
#include <QGuiApplication>
#include <QMimeData>
#include <QRegularExpression>
#include <QUrl>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

struct FileCommands
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::FileCommands)
};

// The next two may wait for a share, so the window's thread does not call them.

bool areAllFolders(const QStringList &paths)
{
    // One plain file or one path without information makes this false, so a mixed selection is
    // spoken of as files.
    return std::ranges::all_of(paths, [](const QString &path) {
        const auto item = ZECore::FileHandler::infoOf(path);
        return item && item->isDir();
    });
}

enum class NewFolder { Made, IsTaken, Failed };

NewFolder makeFolder(const QString &parentFolder, const QString &name)
{
    const QDir folder(parentFolder);
    // Tested first, so that a parent that can't be reached counts as a failure and not as a free
    // name.
    if (!ZECore::FileHandler::isReachable(parentFolder))
        return NewFolder::Failed;
    // QDir::exists is also true for a file, so a file of that name makes it taken too.
    if (folder.exists(name))
        return NewFolder::IsTaken;
    return folder.mkdir(name) ? NewFolder::Made : NewFolder::Failed;
}

QString deleteQuestion(const QStringList &paths, bool areFolders)
{
    // The list must not be empty, since with one path or none the text names paths.first().
    const int count = int(paths.size());
    if (count > 1 && areFolders)
        return FileCommands::tr("Are you sure you want to delete the selected folders?") + u"\n\n"_s +
               FileCommands::tr("%n folders go to the trash.", nullptr, count);
    if (count > 1)
        return FileCommands::tr("Are you sure you want to delete the selected files?") + u"\n\n"_s +
               FileCommands::tr("%n files go to the trash.", nullptr, count);
    // With its prefix, since another job may have the same name. Of a name without blanks, Qt would cut off the end.
    const QFontMetrics metrics(QGuiApplication::font());
    // Cutting out the middle keeps both the prefix at the front and the extension at the end in
    // sight.
    const QString name = metrics.elidedText(QFileInfo(paths.first()).fileName(), Qt::ElideMiddle, GuiLib::space(180));
    return areFolders ? FileCommands::tr("Are you sure you want to delete the %1 directory and all of its contents?").arg(name)
                      : FileCommands::tr("Are you sure you want to delete %1?").arg(name);
}

} // namespace

QMimeData *mimeDataOf(const QStringList &paths)
{
    QList<QUrl> urls;
    for (const QString &path : paths)
        urls << QUrl::fromLocalFile(path);
    auto *content = new QMimeData;
    content->setUrls(urls);
    return content;
}

void copyToClipboard(const QStringList &paths)
{
    QGuiApplication::clipboard()->setMimeData(mimeDataOf(paths));
}

QStringList pathsOnClipboard()
{
    return GuiLib::pathsIn(QGuiApplication::clipboard()->mimeData());
}

QFuture<bool> askAndDelete(QWidget &, QStringList paths)
{
    GuiLib::Question question;
    question.title = FileCommands::tr("Confirm delete");
    const auto areFolders = co_await GuiLib::inBackground(areAllFolders, paths);
    question.text = deleteQuestion(paths, areFolders == Reply::Yes);
    question.buttons << FileCommands::tr("Yes") << FileCommands::tr("No");
    const auto answer = co_await GuiLib::ask(question);
    // The answer is the position of the button: 0 is Yes, as it was added first. No, or no answer,
    // leaves the files alone.
    if (answer != 0)
        co_return false;
    const auto failed = co_await GuiLib::carryOut(GuiLib::FileOrder::Trash, paths);
    // True takes both a result from the order and an empty list of failures in it.
    co_return failed && failed->isEmpty();
}

QFuture<QString> askForNewFolder(QWidget &pane, QString parentFolder)
{
    // The pane is used before the first wait and not after it.
    const QFuture<QString> asked = GuiLib::askForText(pane, FileCommands::tr("Enter folder name"),
                                                      FileCommands::tr("Enter the name of the folder being created"));
    const auto answer = co_await asked;
    // Blanks alone count as no name, just as a dismissed dialog does, and end the matter without a
    // message.
    const QString name = answer.value_or(QString()).trimmed();
    if (name.isEmpty())
        co_return QString();
    // The dot is refused anywhere in the name, so "a.b" fails, and so do "." and "..", which would
    // mean existing folders.
    if (name.contains(QRegularExpression(uR"([\\/*:?"<>.])"_s))) {
        GuiLib::tell(FileCommands::tr("Invalid folder name"),
                     FileCommands::tr("Invalid folder name. The following characters are not allowed in the folder names: \\, /, "
                                      "*, :, ?, \", <, >, ."));
        co_return QString();
    }
    const auto result = co_await GuiLib::inBackground(makeFolder, parentFolder, name);
    if (result == NewFolder::Made)
        co_return QDir(parentFolder).filePath(name);
    if (result == NewFolder::IsTaken)
        GuiLib::tell(FileCommands::tr("Folder already exists"),
                     FileCommands::tr("Cannot create folder %1 because folder with such name already exists in %2")
                         .arg(name, parentFolder));
    else
        GuiLib::tell(FileCommands::tr("Cannot create folder"), FileCommands::tr("Failed to create the folder."));
    co_return QString();
}

} // namespace Pictora
