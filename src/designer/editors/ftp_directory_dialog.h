#pragma once

#include "designer/editors/value_dialog.h"

#include <QMap>
#include <QThreadPool>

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
    ~FTPDirectoryDialog() override;

    QString value() const override;

private:
    struct Listing;

    QFuture<void> connectToServer();
    QFuture<void> open(QString path);
    QTreeWidgetItem *find(const QString &path) const;
    void addFolder(QTreeWidgetItem *parent, const QString &name, const QString &path);
    template<class Result>
    QFuture<Result> run(std::function<Result(ZECore::FtpManager &)> work); // on the connection's own thread

    const QMap<QString, QString> m_fields;
    std::unique_ptr<ZECore::FtpManager> m_server;
    QThreadPool m_thread;
    QTreeWidget *m_folders;
    QLineEdit *m_path; // as stored: one character per byte, shown decoded
};

} // namespace GuiLib
