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

    // Searches for the applications of these types. Cancel ends the search and keeps what was found.
    QFuture<void> search(QStringList ids);

    QFuture<void> choosePath(QString id);
    void openFolder(const QString &id);

    // Empty while the settings name no web site.
    static QUrl infoPage(const ElementType &type);

    static void showInfo(const QUrl &page);

private:
    QString startOfChoice(const QString &id, const QString &lastPathKey) const;

    // Says nothing when the user has pressed Cancel.
    void explainSilence(const QString &title) const;

    ElementCatalogue &m_catalogue;
    OstrelConnection &m_connection;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
