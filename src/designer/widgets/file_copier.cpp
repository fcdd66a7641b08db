#include "designer/widgets/file_copier.h"

#include "corekit/files/file_handler.h"
#include "designer/widgets/dialogs.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QProgressDialog>
#include <QTimer>
#include <QtConcurrentRun>

using ZECore::FileHandler;

namespace GuiLib {

namespace {

struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::FileCopier)
};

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
        if (const auto agreed = co_await agreedOnTakenNames(); agreed == true) {
            const auto progress = progressDialog();
            const auto done = co_await QtConcurrent::run([this] { return carryOutAll(); });
            failed = done.value_or(QStringList());
            if (!failed.isEmpty())
                tell(failureTitle(), Texts::tr("These files could not be handled:"), failed);
        }
        deleteLater();
        co_return failed;
    }

private:
    bool brings() const { return m_order == FileOrder::Copy || m_order == FileOrder::Move; }
    QString target(const QString &path) const { return QDir(m_folder).filePath(QFileInfo(path).fileName()); }

    QFuture<bool> agreedOnTakenNames()
    {
        QStringList taken;
        for (const QString &path : std::as_const(m_paths))
            if (brings() && QFileInfo::exists(target(path)) && QFileInfo(path) != QFileInfo(target(path)))
                taken << QFileInfo(path).fileName();
        taken.removeDuplicates();
        if (taken.isEmpty())
            co_return true;
        const QString names =
            taken.mid(0, 8).join(QLatin1String(", ")) + (taken.size() > 8 ? QLatin1String(" ...") : QLatin1String());
        Question question;
        question.title = Texts::tr("Replace files?");
        question.text = Texts::tr("The folder already contains: %1").arg(names);
        question.buttons << Texts::tr("Replace") << Texts::tr("Skip") << Texts::tr("Cancel");
        const auto answer = co_await ask(question);
        if (answer == 0)
            m_replaced = taken;
        else
            m_paths.removeIf([&](const QString &path) { return taken.contains(QFileInfo(path).fileName()); });
        co_return answer == 0 || answer == 1;
    }

    // Shown when it takes longer than 1500 ms.
    std::unique_ptr<QProgressDialog> progressDialog()
    {
        auto dialog =
            std::make_unique<QProgressDialog>(failureTitle(), Texts::tr("Cancel"), 0, int(m_paths.size()), mainWindow());
        dialog->setMinimumDuration(1500);
        connect(dialog.get(), &QProgressDialog::canceled, this, [this] { m_isCancelled = true; });
        auto *timer = new QTimer(dialog.get());
        connect(timer, &QTimer::timeout, dialog.get(), [this, shown = dialog.get()] { shown->setValue(m_done); });
        timer->start(200);
        return dialog;
    }

    QStringList carryOutAll()
    {
        QStringList failed;
        for (const QString &path : std::as_const(m_paths)) {
            if (m_isCancelled)
                break;
            if (!carryOutOne(path))
                failed << QFileInfo(path).fileName();
            ++m_done;
        }
        return failed;
    }

    bool carryOutOne(const QString &path)
    {
        const QString to = target(path);
        if (brings() && (to == path || to.startsWith(path + QLatin1Char('/')))) // into itself
            return false;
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
        const QString fresh = QFileInfo(to).path() + QLatin1String("/.") + QFileInfo(to).fileName() + QLatin1String(".new");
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
    QStringList m_paths, m_replaced; // names that the user lets go
    const QString m_folder;
    std::atomic<bool> m_isCancelled = false;
    std::atomic<int> m_done = 0;
};

} // namespace

QFuture<QStringList> carryOut(FileOrder order, const QStringList &paths, const QString &folder)
{
    return (new FileCopier(order, paths, folder))->run();
}

} // namespace GuiLib
