/*
 * Declares what a save may change about the encryption, and the handler that keeps the passwords,
 * permissions and keys of one document. A handler is made either from an existing dictionary or
 * from new passwords, and the file key is ready once a constructor returns. From then on, strings
 * and streams are encrypted and decrypted from that key without changing the handler.
 * ChangePasswords is the one public call that alters it, and it replaces the password entries and
 * the key together.
 */
#pragma once

#include "pdf/objects/encryption_numbers.h"
#include "pdf/objects/value.h"

// What a save changes about the encryption. Keep leaves a setting as it is.
struct GAEncryptionSettings
{
    enum class Algorithm { Keep, RC4With40Bits, RC4With128Bits, AESWith128Bits };
    // The numbers of Printing, Changes and Copying serve as list positions in ApplyPermissions, so
    // a new or moved value needs the same change there, and Keep has to stay 0.
    enum class Printing { Keep, None, LowResolution, HighResolution };

    // Only the 40-bit algorithm knows Editing.
    enum class Changes { Keep, None, Assembling, Forms, Editing, CommentsAndForms, AllButAssembling };
    enum class Copying { Keep, None, All, Accessibility };
    enum class Metadata { Keep, Encrypted, Readable };

    Algorithm algorithm = Algorithm::Keep;
    Printing printing = Printing::Keep;
    Changes changes = Changes::Keep;
    Copying copying = Copying::Keep;
    Metadata metadata = Metadata::Keep;

    // Compared with a default value to find out whether anything is to change at all.
    bool operator==(const GAEncryptionSettings &) const = default;
};

// Passwords and ciphers of one document: the "Standard" handler, versions 1, 2, 4 and 5. Version 5 is read and kept; new
// passwords for it throw EncryptionChangeUnsupported.
class GAStandardSecurityHandler
{
public:
    // Opens an encrypted document. Throws WrongPassword, or an error that names what is unknown about the dictionary.
    GAStandardSecurityHandler(const GADict &encrypt, std::string documentID, std::string_view password);

    // Begins a new encryption, with AES if the algorithm is Keep. The identifier must be the
    // permanent one that the file will carry, because the key depends on it.
    GAStandardSecurityHandler(std::string userPassword, std::string ownerPassword, std::string documentID,
                              GAEncryptionSettings settings);

    bool HasOwnerAccess() const { return ownerAccess_; }
    // Turns false when a change has emptied both passwords; the save then drops the encryption.
    bool HasPassword() const { return !userPassword_.empty() || !ownerPassword_.empty(); }
    int GetVersion() const { return version_; }
    int GetRevision() const { return revision_; }
    // Also true for version 5.
    bool HasCryptFilters() const { return version_ >= GAEncryptionVersion::CryptFilters; }
    int GetPermissionBits() const { return permissions_; }
    bool UsesAES() const { return HasCryptFilters() && (streams_ == Method::AES || strings_ == Method::AES); }

    bool EncryptsStreamsWithAES() const { return EffectiveMethod(streams_) == Method::AES; }

    // Only the versions with crypt filters can leave the metadata readable.
    bool EncryptsMetadata() const { return encryptMetadata_ || !HasCryptFilters(); }

    // Throws OwnerPasswordNeeded without owner access.
    void ChangePasswords(std::optional<std::string> user, std::optional<std::string> owner,
                         std::optional<GAEncryptionSettings> settings);

    // Both string calls replace the bytes in place, and the identifier has to be that of the
    // object which holds the string.
    void EncryptString(std::string &bytes, GAObjectID id) const;
    void DecryptString(std::string &bytes, GAObjectID id) const;
    GSource NewEncryptStream(GSource source, GAObjectID id) const;
    GSource NewDecryptStream(GSource source, GAObjectID id) const;
    void WriteEncryptDictionary(GADict encrypt) const;

private:
    // Unset stands for a cipher name that isn't known; such data pass through unchanged.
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
    bool RepeatsDigests() const { return revision_ >= GAEncryptionRevision::RepeatedDigests; }
    // Versions 1 and 2 name no filters, so reading them leaves Identity in streams_ and strings_,
    // although their data are in RC4.
    Method EffectiveMethod(Method method) const { return HasCryptFilters() ? method : Method::RC4; }
    GSource NewStream(GSource source, GAObjectID id, Method method, bool encrypt) const;

    // Validate refuses these first values of version and revision, so both have to be set before
    // it runs.
    int version_ = 0;
    int revision_ = -1;
    int permissions_ = -1;
    // Counted in bytes.
    std::size_t keyLength_ = shortKeyLength;
    bool encryptMetadata_ = true;
    bool userAccess_ = false;
    bool ownerAccess_ = false;
    Method streams_ = Method::Identity;
    Method strings_ = Method::Identity;
    std::string documentID_;
    // May hold the padded form of 32 bytes if it was recovered with the owner password.
    std::string userPassword_;
    std::string ownerPassword_;
    std::string ownerEntry_;
    std::string userEntry_;
    // Derived from the user password, the owner entry, the permissions, the identifier and the
    // metadata flag, except in version 5. A change to one of them calls for computing it again.
    std::string fileKey_;
};
