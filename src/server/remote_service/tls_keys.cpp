/*
 * Creates the certificates with which server and clients identify themselves to each other, and
 * later replaces the server's own when the machine has gained a name or address that it lacks.
 * Creation makes an authority, lets it sign a server and a client certificate, and moves all files
 * into place in one step. Renewal reads those files back, signs with the stored authority key, and
 * leaves alone what the operator has installed. The remaining functions tell when certificates
 * expire and whether a password opens a key.
 */
#include "server/remote_service/tls_keys.h"

#include "corekit/files/file_handler.h"
#include "corekit/users/password_hash.h"

#include <QDir>
#include <QFile>
#include <QHostInfo>
#include <QNetworkInterface>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QSaveFile>
#include <QTemporaryDir>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <cstring>
#include <ctime>
#include <memory>
#include <netdb.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace {

constexpr int clientPasswordBytes = 16;
// Renewal recognises its own certificates by this name. After a change, those made before would
// pass for the operator's and stay as they are.
constexpr char serverName[] = "Nevaro Server";
constexpr int certificateDays = 20 * 365;

// The first day of 2026: a clock that shows an earlier one is wrong.
constexpr std::time_t firstDayOfUse = 1'767'225'600;

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;
using MemoryBuffer = std::unique_ptr<BIO, decltype(&BIO_free)>;

// A key and the certificate for it.
struct TlsIdentity
{
    // Each identity starts with a fresh key and a blank certificate. Either is null after a
    // failure, which certify() checks for the subject.
    Key key{EVP_EC_gen("P-256"), EVP_PKEY_free};
    Certificate certificate{X509_new(), X509_free};
};

// The name of an extension and its value, as openssl.cnf writes them.
using TlsExtensions = QList<std::pair<const char *, QByteArray>>;

// The context holds the issuer's certificate because authorityKeyIdentifier is copied from the
// subjectKeyIdentifier in it. X509_add_ext() stores a copy, so the guard still has to free the
// original.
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
    // If the clock shows 1970, the 7300 days count from 1767225600 and end on 27 December 2045,
    // instead of having run out in 1989.
    std::time_t latestBegin = std::max(firstDayOfUse, std::time(nullptr));
    X509 *certificate = subject.certificate.get();
    extensions << TlsExtensions{{"subjectKeyIdentifier", "hash"}, {"authorityKeyIdentifier", "keyid"}};
    // The order matters: the subject's name precedes the issuer's, since an authority signs itself
    // and copies its own; the public key precedes the extensions, since subjectKeyIdentifier is
    // its hash; the signature comes last, since it covers the rest.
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

// As "hostname --fqdn" prints it.
QString fullHostName()
{
    const QByteArray host = QHostInfo::localHostName().toUtf8();
    const addrinfo wanted{.ai_flags = AI_CANONNAME};
    addrinfo *found = nullptr;
    if (::getaddrinfo(host, nullptr, &wanted, &found) != 0)
        return {};
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> guard(found, ::freeaddrinfo);
    return QString::fromUtf8(found->ai_canonname);
}

// Every name and address under which clients may reach the server: those that the machine knows itself, and those that its
// operator has written into a file, such as its public name behind a router.
QStringList namesOfServer(const QString &folder)
{
    QStringList names{u"localhost"_s, u"127.0.0.1"_s, u"::1"_s, QHostInfo::localHostName()};
    for (const QNetworkInterface &network : QNetworkInterface::allInterfaces()) {
        // A temporary IPv6 address would be missing from the certificate after each change and
        // cause another renewal. IPv4 addresses count whatever their DNS eligibility.
        for (const QNetworkAddressEntry &address : network.addressEntries()) {
            // Those that are fit for the DNS are neither temporary nor valid on one cable only.
            const bool isFixed = address.dnsEligibility() == QNetworkAddressEntry::DnsEligible;
            if (isFixed || address.ip().protocol() == QAbstractSocket::IPv4Protocol)
                names << address.ip().toString();
        }
    }
    static const QRegularExpression separators(u"[\\s,;]+"_s);
    const QByteArray further = ZECore::FileHandler::readFile(folder + u"/names.txt"_s).value_or(QByteArray());
    names << QString::fromUtf8(further).split(separators);
    // Splitting an empty text, or one that ends with a line break, yields an empty string, which
    // would become a "DNS:" entry without a name.
    names.removeAll({});
    names.removeDuplicates();
    return names;
}

bool isAddress(const QString &name)
{
    return !QHostAddress(name).isNull();
}

// Both checks return negative numbers for errors, so anything but 1 counts as a name that is
// lacking.
bool holdsName(X509 *certificate, const QString &name)
{
    const QByteArray text = name.toUtf8();
    return isAddress(name) ? X509_check_ip_asc(certificate, text, 0) == 1
                           : X509_check_host(certificate, text, size_t(text.size()), 0, nullptr) == 1;
}

bool certifyServer(const TlsIdentity &server, const TlsIdentity &authority, QStringList names)
{
    for (QString &name : names)
        name.prepend(isAddress(name) ? u"IP:"_s : u"DNS:"_s);
    return certify(server, serverName, authority,
                   {{"extendedKeyUsage", "serverAuth"}, {"subjectAltName", names.join(u',').toUtf8()}});
}

// What `write` puts into a memory buffer. Empty after a failure.
QByteArray pemText(const std::function<int(BIO *)> &write)
{
    const MemoryBuffer buffer(BIO_new(BIO_s_mem()), BIO_free);
    if (!buffer || !write(buffer.get()))
        return {};
    char *data = nullptr;
    const long size = BIO_get_mem_data(buffer.get(), &data);
    // The bytes belong to the buffer, which is freed on return, so they are copied.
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

std::vector<Certificate> readCertificates(const QString &path)
{
    const QByteArray text = ZECore::FileHandler::readFile(path).value_or(QByteArray());
    // The buffer reads from `text` without copying it, so `text` has to outlive it.
    const MemoryBuffer buffer(BIO_new_mem_buf(text.constData(), int(text.size())), BIO_free);
    std::vector<Certificate> certificates;
    // The reader skips other PEM blocks, so a server.pem with one certificate and its key gives a
    // list of one.
    while (X509 *certificate = PEM_read_bio_X509(buffer.get(), nullptr, nullptr, nullptr))
        certificates.emplace_back(certificate, X509_free);
    ERR_clear_error(); // The end of the file counts as one.
    return certificates;
}

// Null when there is none that the password opens.
Key readKey(const QString &path, QByteArray password)
{
    const QByteArray text = ZECore::FileHandler::readFile(path).value_or(QByteArray());
    const MemoryBuffer buffer(BIO_new_mem_buf(text.constData(), int(text.size())), BIO_free);
    // The default callback takes the last argument as the password. It isn't null even for an
    // empty password, so OpenSSL doesn't ask at the terminal.
    Key key(PEM_read_bio_PrivateKey(buffer.get(), nullptr, nullptr, password.data()), EVP_PKEY_free);
    ERR_clear_error();
    return key;
}

bool writePrivateFile(const QString &path, const QByteArrayList &parts)
{
    QFile file(path);
    const QByteArray content = parts.join();
    // An empty part means that pemText() has failed, and is refused before the file is created.
    // The permissions go into open() so that a new file is at no moment readable for others.
    return !parts.contains(QByteArray()) && file.open(QIODevice::WriteOnly, QFile::ReadOwner | QFile::WriteOwner) &&
           file.write(content) == content.size() && file.flush();
}

} // namespace

bool makeTlsKeys(const QString &folder)
{
    const TlsIdentity authority;
    const TlsIdentity server;
    const TlsIdentity client;
    // The authority has to be certified first, because the other two copy its name and key
    // identifier.
    if (!certify(authority, "Nevaro certificate authority", authority,
                 {{"basicConstraints", "critical,CA:TRUE"}, {"keyUsage", "critical,keyCertSign,cRLSign"}}) ||
        !certifyServer(server, authority, namesOfServer(folder)) ||
        !certify(client, "Nevaro Client", authority, {{"extendedKeyUsage", "clientAuth"}}))
        return false;

    const QByteArray clientPassword = ZECore::randomBytes(clientPasswordBytes).toHex();
    const std::pair<QString, QByteArrayList> files[] = {
        {u"cacert.pem"_s, {certificatePem(authority)}},
        {u"cakey.pem"_s, {keyPem(authority, {})}},
        {u"server.pem"_s, {certificatePem(server), keyPem(server, {})}},
        {u"client.pem"_s, {certificatePem(client), keyPem(client, clientPassword)}},
        {u"client-password.txt"_s, {clientPassword, "\n"}},
    };
    // The draft lies beside the folder, so that one rename can put all the files in place. On an
    // early return QTemporaryDir deletes it with whatever has been written.
    const QTemporaryDir draft(folder + u".XXXXXX"_s);
    if (!draft.isValid())
        return false;
    for (const auto &[name, parts] : files)
        if (!writePrivateFile(draft.filePath(name), parts))
            return false;
    // The rename fails when the folder already exists, so keys in use aren't overwritten.
    return ZECore::FileHandler::flush(draft.path()) && QDir().rename(draft.path(), folder);
}

Renewal renewOwnCertificate(const QString &folder, const QString &keyPassword)
{
    const QString serverFile = folder + u"/server.pem"_s;
    const auto known = ZECore::FileHandler::readFile(serverFile);
    const auto present = readCertificates(serverFile);
    auto authorities = readCertificates(folder + u"/cacert.pem"_s);
    // Missing files end here, and so does an operator's chain of several certificates, which a
    // renewal would replace with a single one.
    if (present.size() != 1 || authorities.size() != 1)
        return Renewal::NotNeeded;
    TlsIdentity authority;
    // makeTlsKeys() writes this key unencrypted, so the password matters only if the file has been
    // encrypted since.
    authority.key = readKey(folder + u"/cakey.pem"_s, keyPassword.toUtf8());
    authority.certificate = std::move(authorities.front());
    X509 *const certificate = present.front().get();
    // One that the operator has made with our authority has another subject, and stays.
    char subject[sizeof serverName + 1] = {}; // With room for one letter more: a longer name is cut off.
    // The buffer holds 14 letters, so "Nevaro Server2" stays different from the 13 of our name.
    // Without a common name it keeps its zeros and doesn't match either.
    X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, subject, sizeof subject);
    // Authorities from different runs of makeTlsKeys() share a name, and the key identifier tells
    // them apart.
    const bool isOurs =
        std::strcmp(subject, serverName) == 0 && X509_check_issued(authority.certificate.get(), certificate) == X509_V_OK;
    if (!isOurs)
        return Renewal::NotNeeded;
    QStringList names = namesOfServer(folder);
    if (const QString fullName = fullHostName(); !fullName.isEmpty() && !names.contains(fullName))
        names << fullName;
    if (std::ranges::all_of(names, [&](const QString &name) { return holdsName(certificate, name); }))
        return Renewal::NotNeeded;
    const TlsIdentity server;
    // A missing or locked authority key becomes a failure only here, once a new certificate is
    // really needed.
    if (!authority.key || !certifyServer(server, authority, names))
        return Renewal::Failed;
    // While the DNS was asked, the operator may have put his own certificate there.
    if (ZECore::FileHandler::readFile(serverFile) != known)
        return Renewal::NotNeeded;
    // QSaveFile leaves the old file in place until commit() replaces it. The permissions are
    // narrowed before the key is written.
    QSaveFile file(serverFile);
    const QByteArray content = certificatePem(server) + keyPem(server, {});
    const bool isWritten = file.open(QIODevice::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) &&
                           file.write(content) == content.size() && file.commit();
    return isWritten ? Renewal::Done : Renewal::Failed;
}

// The result is invalid when the file holds no readable certificate. Certificate times are in UTC,
// hence timegm(): mktime() would shift them by the local time zone.
QDateTime firstExpiryIn(const QString &file)
{
    QDateTime first;
    for (const Certificate &certificate : readCertificates(file)) {
        std::tm time{};
        if (ASN1_TIME_to_tm(X509_get0_notAfter(certificate.get()), &time) != 1)
            continue;
        const QDateTime end = QDateTime::fromSecsSinceEpoch(::timegm(&time));
        if (!first.isValid() || end < first)
            first = end;
    }
    return first;
}

// Both tests are needed: a damaged key without encryption can't be read either, but no password
// would help. A missing file doesn't count as locked.
bool isKeyLocked(const QString &file, const QString &password)
{
    return ZECore::FileHandler::readFile(file).value_or(QByteArray()).contains("ENCRYPTED") && !readKey(file, password.toUtf8());
}
