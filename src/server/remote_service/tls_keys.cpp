#include "server/remote_service/tls_keys.h"

#include "corekit/files/file_handler.h"
#include "corekit/users/password_hash.h"

#include <QDir>
#include <QFile>
#include <QHostInfo>
#include <QNetworkInterface>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <ctime>
#include <memory>

using namespace Qt::StringLiterals;

namespace {

constexpr int clientPasswordBytes = 16;
constexpr int certificateDays = 20 * 365;

// The first day of 2026: a clock that shows an earlier one is wrong.
constexpr std::time_t firstDayOfUse = 1'767'225'600;

// A key and the certificate for it.
struct TlsIdentity
{
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key{EVP_EC_gen("P-256"), EVP_PKEY_free};
    std::unique_ptr<X509, decltype(&X509_free)> certificate{X509_new(), X509_free};
};

// The name of an extension and its value, as openssl.cnf writes them.
using TlsExtensions = QList<std::pair<const char *, QByteArray>>;

bool addExtensions(X509 *certificate, X509 *issuer, const TlsExtensions &extensions)
{
    X509V3_CTX context{};
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    for (const auto &[name, value] : extensions) {
        const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
            X509V3_EXT_nconf(nullptr, &context, name, value), X509_EXTENSION_free);
        if (!extension || !X509_add_ext(certificate, extension.get(), -1))
            return false;
    }
    return true;
}

// The keys are valid from 1970 on, since the clock of a client may be behind, and ours may start there or be ahead today.
bool certify(const TlsIdentity &subject, const char *name, const TlsIdentity &issuer, TlsExtensions extensions)
{
    std::time_t begin = 0;
    std::time_t latestBegin = std::max(firstDayOfUse, std::time(nullptr));
    X509 *certificate = subject.certificate.get();
    extensions << TlsExtensions{{"subjectKeyIdentifier", "hash"}, {"authorityKeyIdentifier", "keyid"}};
    return certificate && subject.key && X509_set_version(certificate, X509_VERSION_3) &&
           ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), QRandomGenerator::system()->generate64()) &&
           X509_time_adj_ex(X509_getm_notBefore(certificate), 0, 0, &begin) &&
           X509_time_adj_ex(X509_getm_notAfter(certificate), certificateDays, 0, &latestBegin) &&
           X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                                      reinterpret_cast<const unsigned char *>(name), -1, -1, 0) &&
           X509_set_issuer_name(certificate, X509_get_subject_name(issuer.certificate.get())) &&
           X509_set_pubkey(certificate, subject.key.get()) && addExtensions(certificate, issuer.certificate.get(), extensions) &&
           X509_sign(certificate, issuer.key.get(), EVP_sha256());
}

// Every name and address under which clients may reach this machine today.
QByteArray namesOfThisMachine()
{
    QStringList names{u"DNS:localhost"_s, u"IP:127.0.0.1"_s};
    if (const QString host = QHostInfo::localHostName(); !host.isEmpty())
        names << u"DNS:"_s + host;
    for (const QHostAddress &address : QNetworkInterface::allAddresses())
        if (address.protocol() == QAbstractSocket::IPv4Protocol)
            names << u"IP:"_s + address.toString();
    names.removeDuplicates();
    return names.join(u',').toUtf8();
}

// What `write` puts into a memory buffer. Empty after a failure.
QByteArray pemText(const std::function<int(BIO *)> &write)
{
    const std::unique_ptr<BIO, decltype(&BIO_free)> buffer(BIO_new(BIO_s_mem()), BIO_free);
    if (!buffer || !write(buffer.get()))
        return {};
    char *data = nullptr;
    const long size = BIO_get_mem_data(buffer.get(), &data);
    return QByteArray(data, size);
}

QByteArray certificatePem(const TlsIdentity &identity)
{
    return pemText([&](BIO *buffer) { return PEM_write_bio_X509(buffer, identity.certificate.get()); });
}

QByteArray keyPem(const TlsIdentity &identity, const QByteArray &password)
{
    const EVP_CIPHER *cipher = password.isEmpty() ? nullptr : EVP_aes_256_cbc();
    return pemText([&](BIO *buffer) {
        return PEM_write_bio_PKCS8PrivateKey(buffer, identity.key.get(), cipher, password, int(password.size()), nullptr,
                                             nullptr);
    });
}

bool writePrivateFile(const QString &path, const QByteArrayList &parts)
{
    QFile file(path);
    const QByteArray content = parts.join();
    return !parts.contains(QByteArray()) && file.open(QIODevice::WriteOnly, QFile::ReadOwner | QFile::WriteOwner) &&
           file.write(content) == content.size() && file.flush();
}

} // namespace

bool makeTlsKeys(const QString &folder, const QString &keyPassword)
{
    const TlsIdentity authority;
    const TlsIdentity server;
    const TlsIdentity client;
    if (!certify(authority, "Nevaro certificate authority", authority,
                 {{"basicConstraints", "critical,CA:TRUE"}, {"keyUsage", "critical,keyCertSign,cRLSign"}}) ||
        !certify(server, "Nevaro Server", authority,
                 {{"extendedKeyUsage", "serverAuth"}, {"subjectAltName", namesOfThisMachine()}}) ||
        !certify(client, "Nevaro Client", authority, {{"extendedKeyUsage", "clientAuth"}}))
        return false;

    const QByteArray clientPassword = ZECore::randomBytes(clientPasswordBytes).toHex();
    const std::pair<QString, QByteArrayList> files[] = {
        {u"cacert.pem"_s, {certificatePem(authority)}},
        {u"cakey.pem"_s, {keyPem(authority, keyPassword.toUtf8())}},
        {u"server.pem"_s, {certificatePem(server), keyPem(server, keyPassword.toUtf8())}},
        {u"client.pem"_s, {certificatePem(client), keyPem(client, clientPassword)}},
        {u"client-password.txt"_s, {clientPassword, "\n"}},
    };
    const QTemporaryDir draft(folder + u".XXXXXX"_s);
    if (!draft.isValid())
        return false;
    for (const auto &[name, parts] : files)
        if (!writePrivateFile(draft.filePath(name), parts))
            return false;
    return ZECore::FileHandler::flush(draft.path()) && QDir().rename(draft.path(), folder);
}
