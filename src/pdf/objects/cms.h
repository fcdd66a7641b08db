#pragma once

#include "foundation/errors/exception.h"
#include "foundation/streams/stream.h"

#include <openssl/types.h>

// A failure of signing or verifying. Its description ends with OpenSSL's own words in parentheses.
struct GCryptException : GException
{
    explicit GCryptException(GError error);
};

// Whom a certificate names. A field that it lacks is empty.
struct GCertificateSubject
{
    std::string commonName;
    std::string organization;
    std::string organizationalUnit;
    std::string country;
};

// The certificate and the private key of a PKCS#12 file, with the certificates of its issuers.
class GSignerCredentials
{
public:
    // Reads files with old ciphers too. Throws a GCustomException that names the file and OpenSSL's reason.
    GSignerCredentials(const GPathName &file, const std::string &password);

    GCertificateSubject GetSubject() const;

    // Returns the private key as PKCS #8 in PEM text. It is encrypted unless the password is empty.
    std::string ExportPrivateKey(const std::string &password) const;

private:
    friend class GCMSSigner;
    std::shared_ptr<EVP_PKEY> key_;
    std::shared_ptr<X509> certificate_;
    std::vector<std::shared_ptr<X509>> issuers_;
};

// Detached CMS signatures over any bytes.
class GCMSSigner
{
public:
    // Returns the DER of a SignedData message with a SHA-256 digest.
    static std::string GetSignedData(GInStream &data, const GSignerCredentials &credentials);

    // True when the bytes match the signature under a certificate in the message. Nobody asks whether that certificate can be
    // trusted. Throws a GCryptException when the message is no detached SignedData, lacks its signer's certificate or names an
    // unknown digest.
    static bool Verify(GInStream &data, std::string_view signedData);
};
