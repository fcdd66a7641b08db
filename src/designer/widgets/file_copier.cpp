#include "designer/widgets/file_copier.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/tree_copy.h"
#include "designer/widgets/background.h"
#include "designer/widgets/dialogs.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QMimeData>
#include <QProgressDialog>
#include <QTimer>
#include <QUrl>
#include <QUuid>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;

namespace GuiLib {

namespace {

constexpr int mostNamesShown = 8;
constexpr std::chrono::milliseconds progressInterval(200);

constexpr int quietMilliseconds = 1500;

struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::FileCopier)
};

// Links among the folders above are resolved, the item itself is not.
QString placeOf(const QString &path)
{
    const QFileInfo item(QDir::cleanPath(path));
    return item.dir().canonicalPath() + u'/' + item.fileName() + u'/';
}

// Why an item can't go to a place that overlaps its own. Empty when it can.
QString whyNot(const QString &item, const QString &target)
{
    const QString from = placeOf(item);
    const QString to = placeOf(target);
    if (from == to)
        return Texts::tr("it is there already");
    if (to.startsWith(from))
        return Texts::tr("a folder cannot be put into itself");
    return from.startsWith(to) ? Texts::tr("it would replace the folder that it is in") : QString();
}

bool isTaken(const QString &path, const QString &target)
{
    return FileHandler::isReachable(target) && QFileInfo(path) != QFileInfo(target);
}

// One order. Lives until it is carried out, with the thread that does it.
class FileCopier : public QObject
{
public:
    FileCopier(FileOrder order, const QStringList &paths, const QString &folder)
        : m_order(order), m_paths(paths), m_folder(folder)
    {
    }

    QFuture<QStringList> run()
    {
        QStringList failed;
        if (const auto agreed = co_await agreedOnTakenNames(); agreed == Reply::Yes) {
            // The window may go, and take the dialog along, before the work ends.
            const QPointer<QProgressDialog> progress = progressDialog().release();
            const auto done = co_await inBackground([this] { return carryOutAll(); });
            delete progress.data();
            failed = done.value_or(QStringList());
            QStringList lines;
            for (const QString &name : std::as_const(failed))
                lines << (m_reasons.contains(name) ? name + u": "_s + m_reasons[name] : name);
            if (!lines.isEmpty())
                tell(failureTitle(), Texts::tr("These files could not be handled:"), lines);
        }
        deleteLater();
        co_return failed;
    }

private:
    bool brings() const { return m_order == FileOrder::Copy || m_order == FileOrder::Move; }

    // False while one of the shares that the path is brought from and to is silent: a thread that used it would never come back.
    bool answers(const QString &path) const
    {
        return FileHandler::answers(QFileInfo(path).path()) && (!brings() || FileHandler::answers(m_folder));
    }

    QString target(const QString &path) const { return QDir(m_folder).filePath(QFileInfo(path).fileName()); }

    QStringList takenNames() const
    {
        QStringList taken;
        for (const QString &path : m_paths)
            if (brings() && answers(path) && isTaken(path, target(path)))
                taken << QFileInfo(path).fileName();
        taken.removeDuplicates();
        return taken;
    }

    QFuture<bool> agreedOnTakenNames()
    {
        const auto found = co_await inBackground([this] { return takenNames(); });
        const QStringList taken = found.value_or(QStringList());
        if (taken.isEmpty())
            co_return true;
        const QString names = taken.mid(0, mostNamesShown).join(QLatin1String(", ")) +
                              (taken.size() > mostNamesShown ? QLatin1String(" ...") : QLatin1String());
        Question question;
        question.title = Texts::tr("Replace files?");
        question.text = Texts::tr("'%1' already contains: %2").arg(m_folder, names);
        question.buttons << Texts::tr("Replace") << Texts::tr("Skip") << Texts::tr("Cancel");
        const auto answer = co_await ask(question);
        if (answer == 0)
            m_replaced = taken;
        else
            m_paths.removeIf([&](const QString &path) { return taken.contains(QFileInfo(path).fileName()); });
        co_return answer == 0 || answer == 1;
    }

    // Shows itself when the work takes a while. It is not modal: a modal one would process events while its value is set.
    std::unique_ptr<QProgressDialog> progressDialog()
    {
        constexpr int steps = 1000;
        auto dialog = std::make_unique<QProgressDialog>(failureTitle(), Texts::tr("Cancel"), 0, steps, mainWindow());
        dialog->setWindowTitle(failureTitle());
        dialog->setMinimumDuration(quietMilliseconds);
        dialog->setAutoReset(false);
        dialog->setValue(0);
        // It comes up unasked, and a Return that was meant for the window must not cancel the work.
        dialog->setAttribute(Qt::WA_ShowWithoutActivating);
        connect(dialog.get(), &QProgressDialog::canceled, this, [this] {
            // The program closes it, too, when it ends. Then the work goes on.
            m_isCancelled = !mainWindow() || mainWindow()->isVisible();
        });
        auto *timer = new QTimer(dialog.get());
        connect(timer, &QTimer::timeout, dialog.get(), [this, shown = dialog.get()] {
            if (!m_isCancelled)
                shown->setValue(int(std::min<qint64>(steps, steps * m_done / std::max<qint64>(1, m_total))));
        });
        timer->start(progressInterval);
        return dialog;
    }

    // Copying and moving are measured in bytes, deleting in items.
    QStringList carryOutAll()
    {
        QList<qint64> sizes;
        for (const QString &path : std::as_const(m_paths))
            sizes << (brings() && answers(path) ? FileHandler::getByteCount(path) : 1);
        m_total = std::accumulate(sizes.begin(), sizes.end(), qint64());
        const ZECore::CopyObserver observer([this](qint64 bytes) {
            m_done += bytes;
            return !m_isCancelled;
        });
        QStringList failed;
        for (qsizetype i = 0; i < m_paths.size() && !m_isCancelled; ++i) {
            const qint64 doneAfterwards = m_done + sizes[i];
            if (!carryOutOne(m_paths[i]) && !m_isCancelled)
                failed << QFileInfo(m_paths[i]).fileName();
            m_done = doneAfterwards;
        }
        return failed;
    }

    bool carryOutOne(const QString &path)
    {
        const QString to = target(path);
        if (!answers(path))
            return false;
        if (const QString why = brings() ? whyNot(path, to) : QString(); !why.isEmpty()) {
            m_reasons.insert(QFileInfo(path).fileName(), why);
            return false;
        }
        const bool replaces = m_replaced.removeOne(QFileInfo(path).fileName()); // once: files from two folders may share a name
        switch (m_order) {
        case FileOrder::Copy:
            return replaces ? copyOver(path, to) : FileHandler::copy(path, to);
        case FileOrder::Move:
            return replaces ? FileHandler::replace(path, to) : FileHandler::rename(path, to);
        case FileOrder::Trash:
            return FileHandler::moveToRecycleBin(path);
        case FileOrder::Delete:
            return FileHandler::remove(path);
        }
        return false;
    }

    // The old one goes when the new one is complete.
    static bool copyOver(const QString &path, const QString &to)
    {
        const QString fresh = QFileInfo(to).path() + QLatin1String("/.") + QUuid::createUuid().toString(QUuid::Id128);
        ZECore::FileAutoCleaner cleaner(fresh);
        return FileHandler::copy(path, fresh) && FileHandler::replace(fresh, to);
    }

    QString failureTitle() const
    {
        switch (m_order) {
        case FileOrder::Copy:
            return Texts::tr("Copying files");
        case FileOrder::Move:
            return Texts::tr("Moving files");
        default:
            return Texts::tr("Deleting files");
        }
    }

    const FileOrder m_order;
    QStringList m_paths;

    // The names that the user has agreed to replace.
    QStringList m_replaced;

    // Why files could not be handled, by their names, where that is known.
    QHash<QString, QString> m_reasons;

    const QString m_folder;
    std::atomic<bool> m_isCancelled = false;
    std::atomic<qint64> m_done = 0;
    std::atomic<qint64> m_total = 0;
};

} // namespace

QFuture<QStringList> carryOut(FileOrder order, const QStringList &paths, const QString &folder)
{
    return (new FileCopier(order, paths, folder))->run();
}

// Some programs end the URL of a folder with a slash, and its path would have no name.
QStringList pathsIn(const QMimeData *content)
{
    QStringList paths;
    for (const QUrl &url : content ? content->urls() : QList<QUrl>())
        if (url.isLocalFile())
            paths << QDir::cleanPath(url.toLocalFile());
    return paths;
}

} // namespace GuiLib
