#pragma once

#include "pdf/objects/value.h"

// What a save may change; 0 leaves it.
struct GAEncryptionSettings
{
    int algorithm = 0; // 1 RC4 with 40 bits, 2 RC4 with 128 bits, 3 AES with 128 bits
    int printing = 0;  // 1 none, 2 low resolution, 3 high resolution
    int changes = 0; // 1 none, 2 assembling, 3 forms, 4 changing (old algorithm only), 5 comments and forms, 6 all but assembling
    int copying = 0; // 1 none, 2 all, 3 for accessibility
    int metadata = 0; // 1 encrypted, 2 readable

    bool operator==(const GAEncryptionSettings &) const = default;
};

// Passwords and ciphers of one document: the "Standard" handler, versions 1, 2, 4 and 5. Version 5 is read and kept; new
// passwords for it: 1000125.
class GAStandardSecurityHandler
{
public:
    GAStandardSecurityHandler(const GADict &encrypt, std::string documentID, std::string_view password); // 1000119 to 1000124
    GAStandardSecurityHandler(std::string userPassword, std::string ownerPassword, std::string documentID,
                              GAEncryptionSettings settings);

    bool HasOwnerAccess() const { return ownerAccess_; }
    bool HasPassword() const { return !userPassword_.empty() || !ownerPassword_.empty(); }
    int GetVersion() const { return version_; }
    int GetRevision() const { return revision_; }
    int GetPermissionBits() const { return permissions_; }
    bool UsesAES() const { return version_ >= 4 && (streams_ == Method::AES || strings_ == Method::AES); }
    bool EncryptsMetadata() const { return encryptMetadata_; }

    void ChangePasswords(std::optional<std::string> user, std::optional<std::string> owner,
                         std::optional<GAEncryptionSettings> settings); // without owner access: 1000126

    void EncryptString(std::string &bytes, GAObjectID id) const;
    void DecryptString(std::string &bytes, GAObjectID id) const;
    GSource NewEncryptStream(GSource source, GAObjectID id) const;
    GSource NewDecryptStream(GSource source, GAObjectID id) const;
    void WriteEncryptDictionary(GADict encrypt) const;

private:
    enum class Method { Identity, Unset, RC4, AES };

    void ReadEntries(const GADict &encrypt);
    void ReadKeyLength(const GADict &encrypt);
    void ReadMethods(const GADict &encrypt);
    void UnlockLongKey(const GADict &encrypt, std::string_view password);
    void Validate() const;
    void Authenticate(std::string_view password);
    void ApplySettings(const GAEncryptionSettings &settings);
    void ApplyPermissions(const GAEncryptionSettings &settings);

    std::string ComputeFileKey(std::string_view password) const;
    std::string ComputeOwnerKey(std::string_view password) const;
    std::string ComputeOwnerEntry() const;
    std::string ComputeUserEntry(std::string_view password) const;
    bool IsUserPassword(std::string_view password) const;
    std::optional<std::string> FindUserPassword(std::string_view ownerPassword) const;

    std::string ObjectKey(GAObjectID id, Method method) const;
    Method EffectiveMethod(Method method) const { return version_ >= 4 ? method : Method::RC4; }
    GSource NewStream(GSource source, GAObjectID id, Method method, bool encrypt) const;

    int version_ = 0, revision_ = -1, permissions_ = -1;
    std::size_t keyLength_ = 5;
    bool encryptMetadata_ = true, userAccess_ = false, ownerAccess_ = false;
    Method streams_ = Method::Identity, strings_ = Method::Identity;
    std::string documentID_, userPassword_, ownerPassword_, ownerEntry_, userEntry_, fileKey_;
};
