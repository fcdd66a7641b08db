#pragma once

#include "designer/widgets/await.h"

class OstrelConnection;
class QUrl;
class ServerOperationDialog;

namespace Pictora {

class ElementCatalogue;
struct ElementType;

// The outside applications behind elements: the server searches for them, the user can say where they are.
class ApplicationCommands : public QObject
{
    Q_OBJECT

public:
    ApplicationCommands(ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog,
                        QObject *parent = nullptr);

    QFuture<void> search(QStringList ids); // Cancel ends it; what was found stays
    QFuture<void> choosePath(QString id);
    void openFolder(const QString &id);
    static QUrl infoPage(const ElementType &type); // empty while the settings name no site
    static void showInfo(const QUrl &page);

private:
    ElementCatalogue &m_catalogue;
    OstrelConnection &m_connection;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
