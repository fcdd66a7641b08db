/*
 * Loads a key and certificates through OpenSSL, and makes and checks detached CMS signatures over
 * a stream. The credentials constructor, ExportPrivateKey, GetSignedData and Verify each clear the
 * thread's error queue before the calls whose failure they report, so that an older error is not
 * given as the reason. StreamBIO feeds the stream to OpenSSL, and RethrowFailure must be called
 * after OpenSSL returns and before the result is judged.
 */
#include "pdf/objects/cms.h"

#include "foundation/text/messages.h"

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>

#include <mutex>

// Ties an OpenSSL object to its release function. A null object may be passed, since unique_ptr
// does not call the deleter for it.
template<auto release, class Object>
static auto own(Object *object)
{
    return std::unique_ptr<Object, decltype(release)>(object, release);
}

// Returns the earliest error of this thread and forgets all.
static std::string takeOpenSSLError()
{
    char text[256];
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    ERR_clear_error();
    return text;
}

// Takes the reason out of the queue and empties it, so a second exception made right afterwards
// would have no reason to add.
GCryptException::GCryptException(GError error) : GException(error)
{
    if (ERR_peek_error() != 0)
        SetDescription(GetDescription() + " (" + takeOpenSSLError() + ")");
}

// ---- GSignerCredentials

[[noreturn]] static void failToLoad(GError error, const GPathName &file)
{
    // The message has two layers: the text about the file becomes the first argument of
    // CredentialsFailed, and OpenSSL's reason the second.
    const std::string what = GException(error, {file.GetNativeString()}).GetDescription();
    throw GCustomException(GError::General, GException(GError::CredentialsFailed, {what, takeOpenSSLError()}).GetDescription());
}

GSignerCredentials::GSignerCredentials(const GPathName &file, const std::string &password)
{
    // Old credential files are encrypted with RC2, which only this provider knows.
    static std::once_flag loaded;
    // Runs once per process. The last argument, 1, keeps OpenSSL's default provider available
    // beside this one. If the provider cannot be loaded, construction goes on, and only files that
    // need it fail.
    std::call_once(loaded, [] {
        static OSSL_PROVIDER *const legacy = OSSL_PROVIDER_try_load(nullptr, "legacy", 1);
        if (legacy)
            std::atexit([] { OSSL_PROVIDER_unload(legacy); });
    });
    // Comes after the provider is loaded, because a failed load leaves errors that would otherwise
    // be reported as the fault of the file.
    ERR_clear_error();
    const auto input = own<BIO_free_all>(BIO_new_file(file.GetNativeString().c_str(), "rb"));
    if (!input)
        failToLoad(GError::CredentialsNotOpened, file);
    const auto structure = own<PKCS12_free>(d2i_PKCS12_bio(input.get(), nullptr));
    if (!structure)
        failToLoad(GError::CredentialsNotPKCS12, file);

    EVP_PKEY *key = nullptr;
    X509 *certificate = nullptr;
    STACK_OF(X509) *issuers = nullptr;
    if (!PKCS12_parse(structure.get(), password.c_str(), &key, &certificate, &issuers))
        failToLoad(GError::CredentialsNotParsed, file);
    // Ownership is taken before the checks below, so that a throw there still frees the key and
    // the certificates.
    key_.reset(key, EVP_PKEY_free);
    certificate_.reset(certificate, X509_free);
    // Each shared_ptr takes over one certificate. Without issuers the stack is null, its count is
    // -1 and the loop does not run.
    for (int i = 0; i < sk_X509_num(issuers); ++i)
        issuers_.emplace_back(sk_X509_value(issuers, i), X509_free);
    // Frees the stack alone, as its certificates now belong to issuers_.
    sk_X509_free(issuers);
    // PKCS12_parse also succeeds for a file without a key or certificate and leaves the pointer
    // null, so both are checked here.
    if (!key)
        failToLoad(GError::CredentialsLackKey, file);
    if (!certificate)
        failToLoad(GError::CredentialsLackCertificate, file);
}

// Reads the first entry of the field. For a missing field the index is -1 and the entry null,
// which gives an empty string; a failed conversion has a negative length and gives one too.
static std::string readSubjectField(const X509 *certificate, int field)
{
    const X509_NAME *subject = X509_get_subject_name(certificate);
    const X509_NAME_ENTRY *entry = X509_NAME_get_entry(subject, X509_NAME_get_index_by_NID(subject, field, -1));
    unsigned char *bytes = nullptr;
    const int length = entry ? ASN1_STRING_to_UTF8(&bytes, X509_NAME_ENTRY_get_data(entry)) : 0;
    const std::string name(bytes, bytes + std::max(length, 0));
    OPENSSL_free(bytes);
    return name;
}

GCertificateSubject GSignerCredentials::GetSubject() const
{
    const X509 *certificate = certificate_.get();
    return {readSubjectField(certificate, NID_commonName), readSubjectField(certificate, NID_organizationName),
            readSubjectField(certificate, NID_organizationalUnitName), readSubjectField(certificate, NID_countryName)};
}

std::string GSignerCredentials::ExportPrivateKey(const std::string &password) const
{
    ERR_clear_error();
    const auto output = own<BIO_free_all>(BIO_new(BIO_s_mem()));
    const EVP_CIPHER *const cipher = password.empty() ? nullptr : EVP_aes_256_cbc();
    if (!output || !PEM_write_bio_PKCS8PrivateKey(output.get(), key_.get(), cipher, password.data(),
                                                  static_cast<int>(password.size()), nullptr, nullptr))
        throw GCryptException(GError::CryptEncoding);
    // The BIO still owns these bytes, so they are copied into the result before it is freed.
    char *text = nullptr;
    const long length = BIO_get_mem_data(output.get(), &text);
    return {text, static_cast<std::size_t>(length)};
}

// ---- GCMSSigner

namespace {
// Lets OpenSSL read from one of our streams. An exception cannot pass through OpenSSL, so it waits here.
class StreamBIO
{
public:
    explicit StreamBIO(GInStream &source)
        : source_(source), method_(own<BIO_meth_free>(BIO_meth_new(BIO_TYPE_SOURCE_SINK, "stream")))
    {
        if (method_ && BIO_meth_set_read(method_.get(), Read) && BIO_meth_set_ctrl(method_.get(), Control))
            bio_.reset(BIO_new(method_.get()));
        if (!bio_)
            throw std::bad_alloc();
        // Read finds its object through this pointer, so a StreamBIO must stay where it was built.
        // OpenSSL refuses to read from a BIO that is not marked as initialised.
        BIO_set_data(bio_.get(), this);
        BIO_set_init(bio_.get(), 1);
    }
    BIO *Get() const { return bio_.get(); }
    void RethrowFailure() const
    {
        if (failure_)
            std::rethrow_exception(failure_);
    }

private:
    // Reports success for a flush and 0 for any other command.
    static long Control(BIO *, int command, long, void *) { return command == BIO_CTRL_FLUSH; }
    static int Read(BIO *bio, char *out, int size)
    {
        auto &self = *static_cast<StreamBIO *>(BIO_get_data(bio));
        try {
            return static_cast<int>(self.source_.Read({out, static_cast<std::size_t>(size)}));
        } catch (...) {
            self.failure_ = std::current_exception();
            return -1;
        }
    }

    GInStream &source_;
    // Declared before bio_ and so destroyed after it, because the BIO uses this method table until
    // it is freed.
    std::unique_ptr<BIO_METHOD, decltype(&BIO_meth_free)> method_;
    std::unique_ptr<BIO, decltype(&BIO_free_all)> bio_{nullptr, BIO_free_all};
    std::exception_ptr failure_;
};
} // namespace

std::string GCMSSigner::GetSignedData(GInStream &data, const GSignerCredentials &credentials)
{
    // CMS_PARTIAL leaves the message open for signers and certificates until CMS_final digests the
    // data. CMS_BINARY keeps line ends as they are, and CMS_NOATTR leaves out signed attributes,
    // so the signature covers the digest of the data directly.
    constexpr unsigned flags = CMS_PARTIAL | CMS_DETACHED | CMS_BINARY | CMS_NOATTR;
    ERR_clear_error();
    const auto message = own<CMS_ContentInfo_free>(CMS_sign(nullptr, nullptr, nullptr, nullptr, flags));
    if (!message)
        throw GCryptException(GError::CryptFailed);
    if (!CMS_add1_signer(message.get(), credentials.certificate_.get(), credentials.key_.get(), EVP_sha256(), flags))
        throw GCryptException(GError::UnsupportedKey);
    // The signer's own certificate may be among the issuers, or one may be listed twice. That is
    // no failure, so this one reason is let through.
    for (const auto &issuer : credentials.issuers_)
        if (!CMS_add1_cert(message.get(), issuer.get()) &&
            ERR_GET_REASON(ERR_peek_last_error()) != CMS_R_CERTIFICATE_ALREADY_PRESENT)
            throw GCryptException(GError::CryptFailed);

    const StreamBIO input(data);
    const bool isSigned = CMS_final(message.get(), input.Get(), nullptr, flags) == 1;
    // Comes before the result is looked at: after a failed read, either outcome would concern only
    // the bytes read until then.
    input.RethrowFailure();
    if (!isSigned)
        throw GCryptException(GError::CryptFailed);
    unsigned char *bytes = nullptr;
    const int length = i2d_CMS_ContentInfo(message.get(), &bytes);
    if (length <= 0)
        throw GCryptException(GError::CryptEncoding);
    const std::string encoded(bytes, bytes + length);
    OPENSSL_free(bytes);
    return encoded;
}

// Throws when a verification has failed for another reason than that the bytes differ.
static void checkVerificationError()
{
    // Goes from the oldest error to the newest. An error is only peeked at before a throw, so that
    // the exception still finds it at the front and can quote it. Reason codes count only when
    // they come from the CMS library, since other libraries use the same numbers for other things.
    while (const unsigned long error = ERR_peek_error()) {
        const int reason = ERR_GET_LIB(error) == ERR_LIB_CMS ? ERR_GET_REASON(error) : 0;
        if (reason == CMS_R_SIGNER_CERTIFICATE_NOT_FOUND || reason == CMS_R_NO_SIGNERS)
            throw GCryptException(GError::UnsupportedPKCS7);
        if (reason == CMS_R_UNKNOWN_DIGEST_ALGORITHM)
            throw GCryptException(GError::UnsupportedAlgorithm);
        ERR_get_error();
    }
}

bool GCMSSigner::Verify(GInStream &data, std::string_view signedData)
{
    ERR_clear_error();
    const auto *bytes = reinterpret_cast<const unsigned char *>(signedData.data());
    // The call moves the pointer past what it has parsed, hence the local variable.
    const auto message = own<CMS_ContentInfo_free>(d2i_CMS_ContentInfo(nullptr, &bytes, static_cast<long>(signedData.size())));
    if (!message)
        throw GCryptException(GError::CryptDecoding);
    if (OBJ_obj2nid(CMS_get0_type(message.get())) != NID_pkcs7_signed || CMS_is_detached(message.get()) != 1)
        throw GCryptException(GError::UnsupportedPKCS7);
    const StreamBIO input(data);
    // No extra certificates and no store are passed, so the signer's certificate has to come from
    // the message. The last flag skips the chain check, which would need a store.
    const bool matches =
        CMS_verify(message.get(), nullptr, nullptr, input.Get(), nullptr, CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) == 1;
    input.RethrowFailure();
    if (!matches)
        checkVerificationError();
    return matches;
}
