#include "server/remote_service/tls_context.h"

#include "server/remote_service/tls_keys.h"

#include <QFile>

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <stdsoap2.h>

#include <csignal>

using namespace Qt::StringLiterals;

namespace {

bool loadServerKey(SSL_CTX *context, const QByteArray &file, QByteArray password)
{
    // Without it OpenSSL would ask at the terminal.
    SSL_CTX_set_default_passwd_cb_userdata(context, password.data());
    const bool isLoaded = SSL_CTX_use_certificate_chain_file(context, file) == 1 &&
                          SSL_CTX_use_PrivateKey_file(context, file, SSL_FILETYPE_PEM) == 1;
    SSL_CTX_set_default_passwd_cb_userdata(context, nullptr);
    return isLoaded && SSL_CTX_check_private_key(context) == 1;
}

bool requireClientCertificate(SSL_CTX *context, const QByteArray &authorities)
{
    if (SSL_CTX_load_verify_locations(context, authorities, nullptr) != 1)
        return false;
    SSL_CTX_set_client_CA_list(context, SSL_load_client_CA_file(authorities));
    // An authority counts without its root, which could have certified others whose clients are not to be let in.
    X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context), X509_V_FLAG_PARTIAL_CHAIN);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    constexpr unsigned char sessionContext[] = "sslserver";
    return SSL_CTX_set_session_id_context(context, sessionContext, sizeof sessionContext - 1) == 1;
}

QString describeTlsFailure(const QString &file)
{
    const QLatin1StringView reason(ERR_reason_error_string(ERR_get_error()));
    ERR_clear_error();
    return u"'%1' can't be used (%2)"_s.arg(file, reason.isEmpty() ? "missing or unreadable"_L1 : reason);
}

// With a wrong password OpenSSL sometimes gets a key out that makes no sense, and only says that it can't read it.
QString describeKeyFailure(const QString &file, const QString &password)
{
    const QString failure = describeTlsFailure(file);
    return isKeyLocked(file, password) ? u"the password of the key in '%1' is missing or wrong"_s.arg(file) : failure;
}

} // namespace

std::unique_ptr<const TlsContext> TlsContext::load(const QString &folder, const QString &keyPassword, QString &error)
{
    // OpenSSL writes without MSG_NOSIGNAL, so a client that hangs up would end the program.
    std::signal(SIGPIPE, SIG_IGN);
    std::unique_ptr<TlsContext> tls(new TlsContext(SSL_CTX_new(TLS_server_method())));
    const QString keyFile = folder + u"/server.pem"_s;
    const QString authorityFile = folder + u"/cacert.pem"_s;
    if (!tls->m_context || SSL_CTX_set_min_proto_version(tls->m_context, TLS1_2_VERSION) != 1)
        error = u"TLS 1.2 is not available"_s;
    else if (!loadServerKey(tls->m_context, QFile::encodeName(keyFile), keyPassword.toUtf8()))
        error = describeKeyFailure(keyFile, keyPassword);
    else if (!requireClientCertificate(tls->m_context, QFile::encodeName(authorityFile)))
        error = describeTlsFailure(authorityFile);
    else
        return tls;
    return nullptr;
}

TlsContext::~TlsContext()
{
    SSL_CTX_free(m_context);
}

// The connection holds on to the context by itself. This object may be gone before it ends.
bool TlsContext::accept(soap *context) const
{
    context->ctx = m_context;
    context->ssl_flags = SOAP_SSL_REQUIRE_CLIENT_AUTHENTICATION | SOAP_SSL_SKIP_HOST_CHECK;
    const bool isAccepted = soap_ssl_accept(context) == SOAP_OK;
    context->ctx = nullptr;
    return isAccepted;
}
