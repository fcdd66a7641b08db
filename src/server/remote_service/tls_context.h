#pragma once

#include <QString>

#include <memory>

struct soap;
struct ssl_ctx_st;

// The server's side of TLS 1.2 and later. Every client must show a certificate that an authority in "cacert.pem" has signed; the
// authorities of the system are not trusted. Any thread may use it.
class TlsContext
{
public:
    // Reads "server.pem" (certificate chain and key) and "cacert.pem" in the folder. After a failure `error` says why.
    static std::unique_ptr<const TlsContext> load(const QString &folder, const QString &keyPassword, QString &error);

    ~TlsContext();

    // Carries out the handshake on the context's connection.
    [[nodiscard]] bool accept(soap *context) const;

private:
    explicit TlsContext(ssl_ctx_st *context) : m_context(context) {}

    ssl_ctx_st *const m_context;
};
