#pragma once

#include "designer/editors/value_dialog.h"

#include <QMap>

class QLineEdit;
class QTreeWidget;
class QTreeWidgetItem;

namespace ZECore {
class FtpManager;
}

namespace GuiLib {

// A folder on the FTP server that the same element names. The path can always be typed; the tree helps when the server answers.
class FTPDirectoryDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit FTPDirectoryDialog(const EditorRequest &request);
    ~FTPDirectoryDialog() override; // doesn't wait for the server

    QString value() const override;

private:
    struct Listing;
    struct Server;

    QFuture<void> connectToServer();
    QFuture<void> open(QString path);
    QTreeWidgetItem *find(const QString &path) const;
    void addFolder(QTreeWidgetItem *parent, const QString &name, const QString &path);
    template<class Result>
    QFuture<Result> run(std::function<Result(ZECore::FtpManager &)> work); // on another thread, one after the other

    const QMap<QString, QString> m_fields;
    QString m_chosen;                       // as the server names it, whatever its encoding
    const std::shared_ptr<Server> m_server; // lives until its last work has ended
    QTreeWidget *m_folders;
    QLineEdit *m_path;
};

} // namespace GuiLib
