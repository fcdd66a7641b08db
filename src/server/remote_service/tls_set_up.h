#pragma once

#include "server/remote_service/tls_context.h"

#include <QDateTime>
#include <QHash>

#include <memory>
#include <mutex>

class OstrelSettings;

// The files with which the service for remote users is encrypted, and what is made from them. Any thread.
class TlsSetUp
{
public:
    explicit TlsSetUp(const OstrelSettings &settings) : m_settings(settings) {}

    // Reads the files before the first connection comes. Keys that the operator has put beside the program come first. Otherwise
    // the server makes its own at first use. Log, alert and dashboard say why it fails.
    [[nodiscard]] bool load();

    // Carries out the handshake on the context's connection. The log says who is refused for a certificate.
    [[nodiscard]] bool accept(soap *context);

    // Makes a new certificate when the machine has got other names or addresses. Log, alert and dashboard say when that fails,
    // when the files can't be used any more, and when a certificate has expired or will soon. It may wait for the DNS.
    void check() const;

private:
    void checkFiles() const;
    std::unique_ptr<const TlsContext> readFiles(QString &error);
    QList<QDateTime> changesOfFiles() const;
    std::shared_ptr<const TlsContext> presentContext();
    bool mayReport(const QString &address);

    const OstrelSettings &m_settings;
    QString m_folder;

    // Guards the members below.
    std::mutex m_mutex;

    std::shared_ptr<const TlsContext> m_context;
    QList<QDateTime> m_loadedChanges;

    // When somebody at this address was last reported.
    QHash<QString, QDateTime> m_reported;
};
