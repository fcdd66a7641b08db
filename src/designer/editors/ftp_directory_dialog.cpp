#include "designer/editors/ftp_directory_dialog.h"

#include "corekit/ftp/ftp_manager.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "platform/secrets.h"

#include <QLineEdit>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <QtConcurrentRun>

#include <mutex>

using namespace Qt::StringLiterals;
using ZECore::FtpItem, ZECore::FtpManager;

namespace GuiLib {

namespace {

void useProxy(FtpManager &server)
{
    const auto setting = [](const char *name) { return readDesignerSetting(u"FtpProxy/"_s + QLatin1String(name)).toString(); };
    if (const QString host = setting("ProxyHost"); !host.isEmpty())
        server.setProxySettings(host, setting("ProxyType"), setting("ProxyUserName"),
                                platform::unprotectText(setting("ProxyPassword")).value_or(QString()),
                                setting("ProxyPort").toInt());
}

// What stands in the place of folders: "Loading...", or why there are none.
void showNotice(QTreeWidgetItem &folder, const QString &text)
{
    qDeleteAll(folder.takeChildren());
    auto *notice = new QTreeWidgetItem(&folder, {text});
    notice->setFlags(Qt::NoItemFlags);
    notice->setToolTip(0, text);
}

bool isListed(const QTreeWidgetItem &folder)
{
    return folder.childCount() > 0 && folder.child(0)->flags() != Qt::NoItemFlags;
}

} // namespace

struct FTPDirectoryDialog::Listing
{
    QList<FtpItem> items;
    QString trouble; // null: none
};

struct FTPDirectoryDialog::Server
{
    FtpManager connection;
    std::mutex isBusy;
};

FTPDirectoryDialog::FTPDirectoryDialog(const EditorRequest &request)
    : ValueDialog(request, {460, 480}), m_fields(request.otherFields), m_chosen(request.value),
      m_server(std::make_shared<Server>()), m_folders(new QTreeWidget), m_path(new QLineEdit(readableRemotePath(request.value)))
{
    m_folders->setObjectName(u"folders"_s);
    m_folders->setHeaderHidden(true);
    m_path->setObjectName(u"path"_s);
    m_path->setPlaceholderText(tr("The folder that the login leads to"));
    content()->addWidget(m_folders, 1);
    content()->addWidget(m_path);
    connect(m_folders, &QTreeWidget::itemExpanded, this, [this](QTreeWidgetItem *item) {
        if (!isListed(*item))
            open(item->data(0, Qt::UserRole).toString());
    });
    connect(m_folders, &QTreeWidget::itemSelectionChanged, this, [this] {
        for (const QTreeWidgetItem *item : m_folders->selectedItems()) {
            m_chosen = item->data(0, Qt::UserRole).toString();
            m_path->setText(readableRemotePath(m_chosen));
        }
    });
    connectToServer();
}

FTPDirectoryDialog::~FTPDirectoryDialog()
{
    m_server->connection.abort();
}

template<class Result>
QFuture<Result> FTPDirectoryDialog::run(std::function<Result(FtpManager &)> work)
{
    return QtConcurrent::run([server = m_server, work] {
        const std::lock_guard oneAtATime(server->isBusy);
        return work(server->connection);
    });
}

QFuture<void> FTPDirectoryDialog::connectToServer()
{
    const QString host = m_fields.value(u"FTPServer"_s);
    auto *state = new QTreeWidgetItem(
        m_folders, {host.isEmpty() ? tr("The element names no FTP server.") : tr("Connecting to %1...").arg(host)});
    state->setFlags(Qt::NoItemFlags);
    if (host.isEmpty())
        co_return;
    const QFuture<QString> connecting = run<QString>([fields = m_fields, host](FtpManager &server) {
        useProxy(server);
        server.setPassive(fields.value(u"FTPPassive"_s) == "Yes"_L1);
        const int port = fields.value(u"FTPPort"_s).toInt();
        const bool isThere = server.connectToHost(host, quint16(port > 0 ? port : 21)) &&
                             server.login(fields.value(u"FTPLogin"_s), fields.value(u"FTPPassword"_s));
        return isThere ? QString() : server.getLastError() + u' ';
    });
    const auto trouble = co_await connecting;
    if (trouble && !trouble->isEmpty()) {
        m_folders->topLevelItem(0)->setText(0, tr("Cannot connect to %1: %2").arg(host, trouble->trimmed()));
        co_return;
    }
    m_folders->clear();
    addFolder(nullptr, host, u"/"_s);
    m_folders->topLevelItem(0)->setExpanded(true);
}

void FTPDirectoryDialog::addFolder(QTreeWidgetItem *parent, const QString &name, const QString &path)
{
    auto *row = parent ? new QTreeWidgetItem(parent) : new QTreeWidgetItem(m_folders);
    row->setText(0, readableRemotePath(name));
    row->setIcon(0, icon(u"folder"_s));
    row->setData(0, Qt::UserRole, path);
    row->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
}

QFuture<void> FTPDirectoryDialog::open(QString path)
{
    if (QTreeWidgetItem *folder = find(path))
        showNotice(*folder, tr("Loading..."));
    const QFuture<Listing> listing = run<Listing>([path](FtpManager &server) {
        Listing found;
        if (!server.listDir(path, found.items))
            found.trouble = tr("This folder cannot be listed: %1").arg(server.getLastError().trimmed());
        return found;
    });
    const auto found = co_await listing;
    QTreeWidgetItem *folder = find(path);
    if (!folder || !found)
        co_return;
    if (!found->trouble.isNull()) // asked again when the folder is opened again
        co_return showNotice(*folder, found->trouble);
    qDeleteAll(folder->takeChildren());
    for (const FtpItem &item : found->items)
        if (item.isDir)
            addFolder(folder, item.name, (path.endsWith(u'/') ? path : path + u'/') + item.name);
    folder->sortChildren(0, Qt::AscendingOrder);
    if (folder->childCount() == 0)
        folder->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicator);
}

QTreeWidgetItem *FTPDirectoryDialog::find(const QString &path) const
{
    for (QTreeWidgetItemIterator row(m_folders); *row; ++row)
        if ((*row)->data(0, Qt::UserRole) == path)
            return *row;
    return nullptr;
}

QString FTPDirectoryDialog::value() const
{
    const bool isTyped = m_path->text() != readableRemotePath(m_chosen);
    return isTyped ? storedRemotePath(m_path->text()) : m_chosen;
}

} // namespace GuiLib
