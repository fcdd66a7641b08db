#pragma once

#include "designer/canvas/flow_view.h"

namespace Pictora {

// What the context menus do beyond an edit: they choose files, ask the server, open folders. Each gets the id of what was
// clicked, and looks it up again after every wait. Goes with its flow.
class CanvasCommands : public QObject
{
    Q_OBJECT

public:
    CanvasCommands(FlowView &view, OstrelConnection &connection);

    // Lets the user choose a folder, or returns to an auto-managed one.
    QFuture<void> managePath(QString id);

    QFuture<void> recreateFolder(QString id);

    // Copies the files into the element's folder and has the server scan it.
    QFuture<void> bringFiles(QStringList paths, QString id);

    QFuture<void> pasteFiles(QString id);

    // Retries the jobs in a problem jobs element.
    QFuture<void> retryJobs(QString id);

    QFuture<void> reprocessOriginals(QString id);

    // Opens the same editor as the properties pane does.
    QFuture<void> editField(QString id, QString field, QString editor);

    QFuture<void> chooseImage(QString headerField);
    QFuture<void> newScriptPackage(QString id);
    QFuture<void> chooseScriptPackage(QString id);
    void editScriptPackage(const QString &id);
    void reloadScriptPackage(const QString &id);

    // Asks for a folder when the type needs one.
    QFuture<void> addElement(QString type, QPoint position, QString onConnection = {});

signals:
    void folderChosen(const QString &path);

private:
    ZECore::FlowObject object(const QString &id) const { return m_view.flow()->getFlowObject(id); }

    FlowView &m_view;
    OstrelConnection &m_connection;
};

bool hasJobsToRetry(const ZECore::FlowObject &problemJobsFolder);

} // namespace Pictora
