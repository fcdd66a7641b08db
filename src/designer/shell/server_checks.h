#pragma once

#include "designer/widgets/await.h"

class OstrelConnection;

namespace Pictora {

// Tells the user what did not go as wanted when the server started. The program goes on in every case.
class ServerChecks : public QObject
{
    Q_OBJECT

public:
    explicit ServerChecks(OstrelConnection &connection);

    // Tells of each port that the server could not open, and takes the one that it fell back to into our settings.
    void checkPorts(const QString &serverSettings);

    // Tells when the server was started to move its data, but has left them where they were.
    static void checkDataRoot(const QString &serverSettings);

    // Tells when the log messages, or else the statistics, cannot be read.
    QFuture<void> checkDatabases();

private:
    OstrelConnection &m_connection;
};

} // namespace Pictora
