#pragma once

#include "designer/editors/value_dialog.h"

#include <QMap>

class QCheckBox;
class QLineEdit;
class QListWidget;
class QPlainTextEdit;
class QPushButton;
class QTreeWidget;

namespace GuiLib {

// A folder on an FTP server, and the fields of the same element that tell how to reach that server. The path can always be
// typed; the lists help when the server answers.
//
// A path that begins with "//" starts at the root of the server, any other one in the folder that the login leads to. Paths
// and names hold one character per byte, as the server sends them, and are decoded only to be shown.
class FTPDirectoryDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit FTPDirectoryDialog(const EditorRequest &request);

    // Does not wait for the server.
    ~FTPDirectoryDialog() override;

    QString value() const override;
    QMap<QString, QString> extraValues() const override;

private:
    struct Server;
    struct Result;

    QLayout *makeLoginForm();
    QWidget *makeLists();
    QMap<QString, QString> enteredFields() const;
    void checkFields();
    QFuture<void> askForAnonymousLogin();
    QFuture<void> connectToServer();
    QFuture<void> showPresentValue();

    // Lists the folder and goes there. False when it cannot be listed.
    QFuture<bool> enter(QString folder);

    QFuture<void> enterAndChoose(QString folder);
    void showListing(const Result &result);

    // The path of a folder in the current one, or of the one above it for "..".
    QString pathTo(const QString &name) const;

    void choosePath(const QString &path);
    void log(const QString &line);

    // Runs on another thread, one piece of work after the other.
    QFuture<Result> run(std::function<void(Server &, Result &)> work);

    QLineEdit *m_host;
    QLineEdit *m_user;
    QLineEdit *m_password;
    QLineEdit *m_port;
    QCheckBox *m_passive;
    QPushButton *m_connect;
    QListWidget *m_folders;
    QTreeWidget *m_files;
    QLineEdit *m_path;
    QPlainTextEdit *m_log;
    QMap<QString, QString> m_initialFields;

    // Lives until its last work has ended.
    std::shared_ptr<Server> m_server;

    QString m_loginFolder;
    QString m_current;
    QString m_chosen;
};

} // namespace GuiLib
