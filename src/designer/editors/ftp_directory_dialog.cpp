#include "designer/editors/ftp_directory_dialog.h"

#include "corekit/ftp/ftp_manager.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/name_order.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/secrets.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSplitter>
#include <QTreeWidget>

#include <mutex>

using namespace Qt::StringLiterals;
using ZECore::FtpItem, ZECore::FtpManager, ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

const QString serverRoot = u"//"_s;
const QString folderAbove = u".."_s;

// False when the settings name a proxy that cannot be used.
bool useProxy(FtpManager &server)
{
    const auto setting = [](const char *name) { return readDesignerSetting(u"FtpProxy/"_s + QLatin1String(name)).toString(); };
    const QString host = setting("ProxyHost");
    return host.isEmpty() || server.setProxySettings(host, setting("ProxyType"), setting("ProxyUserName"),
                                                     platform::unprotectText(setting("ProxyPassword")).value_or(QString()),
                                                     setting("ProxyPort").toInt());
}

// A remote path as its start, "/" or "//", and its folder names.
struct RemotePath
{
    QString start;
    QStringList names;

    explicit RemotePath(const QString &path)
        : start(path.startsWith(serverRoot) ? serverRoot : u"/"_s), names(path.split(u'/', Qt::SkipEmptyParts))
    {
    }
    QString text() const { return start + names.join(u'/'); }
};

class FolderRow : public QListWidgetItem
{
public:
    using QListWidgetItem::QListWidgetItem;

    bool operator<(const QListWidgetItem &other) const override { return nameOrder().compare(text(), other.text()) < 0; }
};

class FTPAnonymousDialog : public DialogFrame
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::FTPAnonymousDialog)

public:
    explicit FTPAnonymousDialog(QWidget *parent)
        : DialogFrame(tr("Anonymous login"), tr("Email address for anonymous login"), parent), m_address(new QLineEdit)
    {
        m_address->setObjectName(u"address"_s);
        m_address->setAccessibleName(tr("Email address for anonymous login"));
        content()->addWidget(m_address);
        QPushButton *ok = buttons()->button(QDialogButtonBox::Ok);
        ok->setEnabled(false);
        connect(m_address, &QLineEdit::textChanged, ok, [ok](const QString &text) { ok->setEnabled(!text.isEmpty()); });
    }

    QString emailAddress() const { return m_address->text(); }

private:
    QLineEdit *m_address;
};

} // namespace

struct FTPDirectoryDialog::Server
{
    FtpManager connection;
    std::mutex mutex;
};

struct FTPDirectoryDialog::Result
{
    bool isDone = false;
    QString error;
    QString loginFolder;
    QList<FtpItem> items;
};

FTPDirectoryDialog::FTPDirectoryDialog(const EditorRequest &request)
    : ValueDialog(request, {space(180), space(140)}), m_host(new QLineEdit(request.otherFields.value(XMLKey::FTPSERVER))),
      m_user(new QLineEdit(request.otherFields.value(XMLKey::FTPLOGIN))),
      m_password(new QLineEdit(request.otherFields.value(XMLKey::FTPPASSWORD))),
      m_port(new QLineEdit(request.otherFields.value(XMLKey::FTPPORT, u"21"_s))), m_passive(new QCheckBox(tr("Passive Mode"))),
      m_connect(new QPushButton(tr("Connect"))), m_folders(new QListWidget), m_files(new QTreeWidget), m_path(new QLineEdit),
      m_log(new QPlainTextEdit)
{
    m_path->setObjectName(u"path"_s);
    m_path->setPlaceholderText(tr("The folder that the login leads to"));
    m_log->setObjectName(u"log"_s);
    m_log->setReadOnly(true);
    m_log->setFixedHeight(space(20));
    content()->setSpacing(space());
    content()->addLayout(makeLoginForm());
    content()->addWidget(headingLabel(tr("FTP directory"), m_path));
    content()->addWidget(m_path);
    content()->addWidget(makeLists(), 1);
    content()->addSpacing(space(2));
    content()->addWidget(headingLabel(tr("FTP Log"), m_log));
    content()->addWidget(m_log);
    m_initialFields = enteredFields();
    // A folder that was picked or typed is stored in the server's bytes, but a text with variables is not.
    const bool isText = request.currentEditor == XMLValues::EDITOR_SLTEXTWITHVAR;
    choosePath(isText ? storedRemotePath(plainText(request)) : plainText(request));
    checkFields();
    if (m_connect->isEnabled() && !m_user->text().isEmpty())
        connectToServer();
}

FTPDirectoryDialog::~FTPDirectoryDialog()
{
    if (m_server)
        m_server->connection.abort();
}

QLayout *FTPDirectoryDialog::makeLoginForm()
{
    m_password->setEchoMode(QLineEdit::Password);
    m_port->setFixedWidth(space(16));
    m_passive->setChecked(request().otherFields.value(XMLKey::FTPPASSIVE, XMLValues::YES) == XMLValues::YES);
    auto *grid = new QGridLayout;
    grid->setHorizontalSpacing(space(2));
    const std::tuple<QLineEdit *, QString, QString> fields[] = {{m_host, tr("FTP Server"), XMLKey::FTPSERVER},
                                                                {m_user, tr("User name"), XMLKey::FTPLOGIN},
                                                                {m_password, tr("Password"), XMLKey::FTPPASSWORD},
                                                                {m_port, tr("Port"), XMLKey::FTPPORT}};
    int column = 0;
    for (const auto &[line, title, tag] : fields) {
        auto *label = new QLabel(title);
        label->setBuddy(line);
        line->setObjectName(tag);
        grid->addWidget(label, 0, column);
        grid->addWidget(line, 1, column++);
        connect(line, &QLineEdit::textChanged, this, &FTPDirectoryDialog::checkFields);
        onReturn(*line, [this] { m_connect->click(); });
    }
    grid->addWidget(m_passive, 1, column);
    auto *anonymous = new QPushButton(tr("Anonymous"));
    auto *row = new QHBoxLayout;
    row->setContentsMargins(0, space(), 0, space(2));
    row->setSpacing(space());
    for (QPushButton *button : {m_connect, anonymous}) {
        pressOnReturn(*button);
        row->addWidget(button);
    }
    row->addStretch();
    grid->addLayout(row, 2, 0, 1, column);
    connect(m_connect, &QPushButton::clicked, this, &FTPDirectoryDialog::connectToServer);
    connect(anonymous, &QPushButton::clicked, this, &FTPDirectoryDialog::askForAnonymousLogin);
    return grid;
}

QWidget *FTPDirectoryDialog::makeLists()
{
    m_folders->setObjectName(u"folders"_s);
    m_files->setObjectName(u"files"_s);
    m_folders->setAccessibleName(tr("Folders"));
    m_files->setAccessibleName(tr("Files"));
    m_files->setRootIsDecorated(false);
    m_files->setUniformRowHeights(true);
    m_files->setSelectionMode(QAbstractItemView::NoSelection);
    m_files->setHeaderLabels({tr("File Name"), tr("Size"), tr("Modified")});
    m_files->header()->resizeSection(0, space(45));
    m_files->header()->resizeSection(1, space(20));
    m_files->setSortingEnabled(true);
    m_files->sortByColumn(0, Qt::AscendingOrder);
    connect(m_folders, &QListWidget::itemSelectionChanged, this, [this] {
        const QListWidgetItem *row = m_folders->selectedItems().value(0);
        const QString name = row ? row->data(Qt::UserRole).toString() : folderAbove;
        choosePath(name == folderAbove ? m_current : pathTo(name));
    });
    const auto enterCurrent = [this] {
        if (const QListWidgetItem *row = m_folders->currentItem())
            enterAndChoose(pathTo(row->data(Qt::UserRole).toString()));
    };
    connect(m_folders, &QListWidget::itemDoubleClicked, this, enterCurrent);
    onReturn(*m_folders, enterCurrent);
    auto *splitter = new QSplitter;
    splitter->setChildrenCollapsible(false);
    splitter->addWidget(m_folders);
    splitter->addWidget(m_files);
    splitter->setSizes({space(60), space(110)});
    return splitter;
}

QMap<QString, QString> FTPDirectoryDialog::enteredFields() const
{
    return {{XMLKey::FTPSERVER, m_host->text().trimmed()},
            {XMLKey::FTPLOGIN, enteredText(*m_user)},
            {XMLKey::FTPPASSWORD, enteredText(*m_password)},
            {XMLKey::FTPPORT, m_port->text().trimmed()},
            {XMLKey::FTPPASSIVE, m_passive->isChecked() ? XMLValues::YES : XMLValues::NO}};
}

QMap<QString, QString> FTPDirectoryDialog::extraValues() const
{
    QMap<QString, QString> changed = enteredFields();
    changed.removeIf([this](const auto &field) { return m_initialFields.value(field.key()) == field.value(); });
    return changed;
}

void FTPDirectoryDialog::checkFields()
{
    const bool hasPort = m_port->text().toUShort() > 0;
    m_connect->setEnabled(hasPort && !m_host->text().trimmed().isEmpty());
    setError(hasPort || !extraValues().contains(XMLKey::FTPPORT) ? QString() : tr("The port must be a number from 1 to 65535."));
}

QFuture<void> FTPDirectoryDialog::askForAnonymousLogin()
{
    Shown<FTPAnonymousDialog> dialog(this);
    const auto isAccepted = co_await dialog.accepted();
    if (isAccepted != Reply::Yes || !dialog)
        co_return;
    m_user->setText(u"anonymous"_s);
    m_password->setText(dialog->emailAddress());
}

QFuture<FTPDirectoryDialog::Result> FTPDirectoryDialog::run(std::function<void(Server &, Result &)> work)
{
    return inBackground([server = m_server, work] {
        const std::lock_guard oneAtATime(server->mutex);
        Result result;
        work(*server, result);
        result.error = server->connection.getLastError().trimmed();
        return result;
    });
}

// A new connection ends the one before it, whose answers are dropped.
QFuture<void> FTPDirectoryDialog::connectToServer()
{
    if (m_server)
        m_server->connection.abort();
    m_server = std::make_shared<Server>();
    const std::shared_ptr<Server> ours = m_server;
    const QMap<QString, QString> fields = enteredFields();
    const QString host = fields.value(XMLKey::FTPSERVER);
    showListing({});
    log(tr("Connecting to %1...").arg(host));
    const QFuture<Result> connecting = run([fields, host](Server &server, Result &result) {
        server.connection.setPassive(fields.value(XMLKey::FTPPASSIVE) == XMLValues::YES);
        result.isDone =
            useProxy(server.connection) && server.connection.connectToHost(host, fields.value(XMLKey::FTPPORT).toUShort());
    });
    const auto connected = co_await connecting;
    if (!connected || ours != m_server)
        co_return;
    if (!connected->isDone)
        co_return log(tr("Cannot connect to %1: %2").arg(host, connected->error));
    log(tr("Connected to %1").arg(host));
    const QFuture<Result> loggingIn = run([fields](Server &server, Result &result) {
        result.isDone = server.connection.login(fields.value(XMLKey::FTPLOGIN), fields.value(XMLKey::FTPPASSWORD));
        if (result.isDone)
            result.loginFolder = server.connection.requestAbsoluteRemotePath();
    });
    const auto loggedIn = co_await loggingIn;
    if (!loggedIn || ours != m_server)
        co_return;
    if (!loggedIn->isDone)
        co_return log(tr("Cannot log onto %1: %2").arg(host, loggedIn->error));
    log(tr("Logged onto %1").arg(host));
    m_loginFolder = loggedIn->loginFolder;
    co_await showPresentValue();
}

// Selects the value in the folder above it, or else shows as much of the way there as exists.
QFuture<void> FTPDirectoryDialog::showPresentValue()
{
    const std::shared_ptr<Server> ours = m_server;
    const QString wanted = value();
    RemotePath above(wanted);
    bool isListed = false;
    do {
        above.names = above.names.mid(0, above.names.size() - 1);
        const auto entered = co_await enter(above.text());
        isListed = entered == Reply::Yes;
    } while (!isListed && !above.names.isEmpty() && ours == m_server);
    if (ours != m_server)
        co_return;
    const QSignalBlocker quiet(m_folders);
    for (int row = 0; row < m_folders->count(); ++row)
        if (const QString name = m_folders->item(row)->data(Qt::UserRole).toString();
            name != folderAbove && pathTo(name) == RemotePath(wanted).text())
            m_folders->setCurrentRow(row);
    m_folders->scrollToItem(m_folders->currentItem());
}

QFuture<bool> FTPDirectoryDialog::enter(QString folder)
{
    const std::shared_ptr<Server> ours = m_server;
    m_folders->setCursor(Qt::BusyCursor);
    const QFuture<Result> listing =
        run([folder](Server &server, Result &result) { result.isDone = server.connection.listDir(folder, result.items); });
    const auto result = co_await listing;
    m_folders->unsetCursor();
    if (!result || ours != m_server)
        co_return false;
    if (!result->isDone) {
        log(tr("Cannot list %1: %2").arg(readableRemotePath(folder), result->error));
        co_return false;
    }
    m_current = folder;
    showListing(*result);
    log(tr("Changed current directory to %1").arg(readableRemotePath(folder)));
    co_return true;
}

QFuture<void> FTPDirectoryDialog::enterAndChoose(QString folder)
{
    const QString before = m_path->text();
    const auto isEntered = co_await enter(folder);
    if (isEntered == Reply::Yes && m_path->text() == before) // else the user has typed another one meanwhile
        choosePath(folder);
}

void FTPDirectoryDialog::showListing(const Result &result)
{
    const QSignalBlocker quiet(m_folders);
    const auto folderRow = [](const QString &name, const QString &picture) {
        auto *row = new FolderRow(icon(picture), readableRemotePath(name));
        row->setData(Qt::UserRole, name);
        return row;
    };
    m_folders->clear();
    m_files->clear();
    const QLocale locale;
    QList<QTreeWidgetItem *> files;
    for (const FtpItem &item : result.items) {
        if (item.isDir) {
            m_folders->addItem(folderRow(item.name, u"folder"_s));
            continue;
        }
        auto *row = new SortedRow({readableRemotePath(item.name), item.size < 0 ? QString() : locale.formattedDataSize(item.size),
                                   locale.toString(item.modified.toLocalTime(), QLocale::ShortFormat)});
        row->setIcon(0, icon(u"file"_s));
        row->setData(1, SortedRow::keyRole, item.size);
        row->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
        row->setData(2, SortedRow::keyRole, item.modified);
        files << row;
    }
    m_files->addTopLevelItems(files);
    m_folders->sortItems();
    if (result.isDone && !pathTo(folderAbove).isEmpty())
        m_folders->insertItem(0, folderRow(folderAbove, u"chevron-up"_s));
}

// Above the login folder, paths go on from the root of the server. Above that there is none.
QString FTPDirectoryDialog::pathTo(const QString &name) const
{
    RemotePath path(m_current);
    if (name != folderAbove) {
        path.names << name;
        return path.text();
    }
    if (path.names.isEmpty() && path.start != serverRoot)
        path = RemotePath(m_loginFolder);
    if (path.names.isEmpty())
        return {};
    path.names.removeLast();
    return path.text();
}

void FTPDirectoryDialog::choosePath(const QString &path)
{
    m_chosen = path;
    m_path->setText(readableRemotePath(path));
}

void FTPDirectoryDialog::log(const QString &line)
{
    m_log->appendPlainText(line);
}

QString FTPDirectoryDialog::value() const
{
    const bool isTyped = m_path->text() != readableRemotePath(m_chosen);
    return isTyped ? storedRemotePath(enteredText(*m_path)) : m_chosen;
}

} // namespace GuiLib
