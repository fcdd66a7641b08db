/*
 * Carries out the password encryption of PDF: it reads and writes the encryption dictionary,
 * checks passwords, derives keys and wraps strings and streams in ciphers. An opened document goes
 * through ReadEntries and then Authenticate, or UnlockLongKey for version 5, until the file key is
 * known. New passwords go through ChangePasswords, which computes both password entries and the
 * file key again. The revision decides, through RepeatsDigests, whether digests and RC4 passes are
 * repeated, and both directions have to agree on that. ObjectKey then turns the file key into the
 * key of a single object.
 */
#include "pdf/objects/security.h"

#include "foundation/filters/cipher.h"
#include "pdf/objects/digest.h"
#include "pdf/objects/long_key.h"

#include <algorithm>
#include <limits>

// The PDF standard fills passwords up to 32 bytes with these.
static constexpr std::string_view padding{"\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
                                          "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A",
                                          32};

static std::string padded(std::string_view password)
{
    // The result has 32 bytes for every input. A password of 3 bytes is followed by the first 29
    // of the padding, an empty one becomes the padding itself, and one of 40 bytes loses its last
    // 8.
    std::string full(password.substr(0, padding.size()));
    return full.append(padding.substr(0, padding.size() - full.size()));
}

static std::string lowBytes(std::uint32_t value, int count)
{
    std::string bytes;
    // The lowest byte comes first: 258 with a count of 3 gives the bytes 2, 1, 0.
    for (int i = 0; i < count; ++i)
        bytes.push_back(static_cast<char>(value >> 8 * i));
    return bytes;
}

// The standard repeats these steps since its third revision, which makes guessing slower.
static constexpr int extraDigests = 50;
// The passes are numbered 0 to 19, and applyRC4 mixes the number into the key.
static constexpr int encryptionPasses = 20;

static void applyRC4(std::string &bytes, std::string key, int changedBy = 0)
{
    // Pass 0 leaves the key as it is, so a single pass is plain RC4. Since RC4 is its own inverse,
    // the same call also decrypts.
    for (char &byte : key)
        byte = static_cast<char>(byte ^ changedBy);
    GRC4(key).Apply(bytes);
}

// ---- The dictionary of an opened document

GAStandardSecurityHandler::GAStandardSecurityHandler(const GADict &encrypt, std::string documentID, std::string_view password)
    : documentID_(std::move(documentID))
{
    try {
        ReadEntries(encrypt);
        // The remaining checks and the password entries below belong to the older versions;
        // version 5 finds its key in its own way.
        if (version_ == GAEncryptionVersion::LongKey) {
            UnlockLongKey(encrypt, password);
            return;
        }
    } catch (const GAExWrongObjectType &) {
        throw GAExLowLevel(GError::BadEncryptDictionary);
    }
    // The password checks compare and decrypt exactly 32 bytes, so entries of another length are
    // refused before Authenticate uses them.
    if (ownerEntry_.size() != padding.size() || userEntry_.size() != padding.size())
        throw GAExLowLevel(GError::BadEncryptDictionary);
    Authenticate(password);
}

static std::string bytesIn(const GADict &dict, GNameAtom key)
{
    // A missing entry becomes an empty string, which the constructor's length check refuses for
    // the older versions.
    return dict.HasKey(key) ? dict.GetString(key).GetBytes() : std::string();
}

void GAStandardSecurityHandler::ReadEntries(const GADict &encrypt)
{
    const GNameAtom handler = encrypt.GetName(kNameFilter);
    if (handler != kNameStandard)
        throw GAExUnknownEncryption(GError::UnknownSecurityHandler, handler.GetText());
    ownerEntry_ = bytesIn(encrypt, kNameO);
    userEntry_ = bytesIn(encrypt, kNameU);
    // Some producers write P as an unsigned number.
    permissions_ = static_cast<int>(encrypt.FindInteger(kNameP).value_or(-1));
    // The defaults for R and V are numbers that Validate refuses, so a dictionary without them
    // doesn't open.
    revision_ = static_cast<int>(encrypt.FindInteger(kNameR).value_or(-1));
    version_ = static_cast<int>(encrypt.FindInteger(kNameV).value_or(0));
    // A missing entry means that the metadata are encrypted.
    encryptMetadata_ = !encrypt.HasKey(kNameEncryptMetadata) || encrypt.Get(kNameEncryptMetadata).AsBool();
    // Must precede ReadKeyLength, which chooses by version and revision and relies on known ones.
    Validate();
    ReadMethods(encrypt);
    ReadKeyLength(encrypt);
}

void GAStandardSecurityHandler::UnlockLongKey(const GADict &encrypt, std::string_view password)
{
    auto found = FindLongKey(encrypt, revision_, password);
    // A file without a user password opens with any password, then just without owner access
    // unless the empty password gives it.
    if (!found && !password.empty())
        found = FindLongKey(encrypt, revision_, {});
    if (!found)
        throw GAExLowLevel(GError::WrongPassword);
    fileKey_ = found->key;
    userAccess_ = true;
    ownerAccess_ = found->isOwner;
}

void GAStandardSecurityHandler::Validate() const
{
    using namespace GAEncryptionVersion;
    if (version_ != ShortRC4 && version_ != LongRC4 && version_ != CryptFilters && version_ != LongKey)
        throw GAExUnknownEncryption(GError::UnknownEncryptionVersion, std::to_string(version_));
    // Version and revision have to agree: a long key revision is accepted only with version 5, and
    // version 5 only with such a revision.
    const bool hasLongKey = revision_ >= GAEncryptionRevision::LongKey;
    if (revision_ < GAEncryptionRevision::First || revision_ > GAEncryptionRevision::HardenedLongKey ||
        hasLongKey != (version_ == LongKey))
        throw GAExUnknownEncryption(GError::UnknownEncryptionRevision, std::to_string(revision_));
}

void GAStandardSecurityHandler::ReadMethods(const GADict &encrypt)
{
    const auto filters = encrypt.FindDict(kNameCF);
    // A missing name means no encryption. A name without a filter in CF is an error, as is a
    // filter whose method is None. A method that is not known gives Unset, and NewStream then
    // hands the data on unchanged.
    const auto methodFor = [&](GNameAtom key) {
        const GAObject name = encrypt.Get(key);
        if (name.IsNull() || name == kNameIdentity)
            return Method::Identity;
        const auto filter = filters ? filters->FindDict(name.GetName()) : std::nullopt;
        if (!filter || filter->Get(kNameCFM) == kNameNone)
            throw GAExLowLevel(GError::BadEncryptDictionary);
        const GAObject cipher = filter->Get(kNameCFM);
        if (cipher == kNameAESV2 || cipher == kNameAESV3)
            return Method::AES;
        return cipher == kNameV2 ? Method::RC4 : Method::Unset;
    };
    streams_ = methodFor(kNameStmF);
    strings_ = methodFor(kNameStrF);
}

void GAStandardSecurityHandler::ReadKeyLength(const GADict &encrypt)
{
    // Stays in force for ShortRC4, and for LongKey, where ObjectKey doesn't look at the length.
    std::int64_t length = shortKeyLength;
    if (version_ == GAEncryptionVersion::LongRC4) {
        // Here, Length counts bits.
        length = encrypt.FindInteger(kNameLength).value_or(8 * shortKeyLength) / 8;
    } else if (version_ == GAEncryptionVersion::CryptFilters) {
        // Here the number is taken as bytes. A file that gives 128 and means bits still gets the
        // right key, because the value is cut to longestKeyLength below.
        const auto filters = encrypt.FindDict(kNameCF);
        const auto standard = filters ? filters->FindDict(kNameStdCF) : std::nullopt;
        length = standard ? standard->FindInteger(kNameLength).value_or(longestKeyLength) : longestKeyLength;
    }
    // Catches negative numbers and also a Length of less than 8 bits, which the division has
    // turned into 0.
    if (length < 1)
        throw GAExLowLevel(GError::BadEncryptDictionary);
    // Before the third revision the key has the short length, whatever the dictionary says.
    keyLength_ = RepeatsDigests() ? static_cast<std::size_t>(std::min<std::int64_t>(length, longestKeyLength)) : shortKeyLength;
}

// ---- Keys and passwords

std::string GAStandardSecurityHandler::ComputeFileKey(std::string_view password) const
{
    // The order of the parts is fixed. Owner entry and permissions are among them, so changing
    // either one changes the file key and the user entry. Permissions of -4 go in as FC FF FF FF.
    std::string input = padded(password) + ownerEntry_ + lowBytes(static_cast<std::uint32_t>(permissions_), 4) + documentID_;
    if (revision_ >= GAEncryptionRevision::CryptFilters && !encryptMetadata_)
        input.append(4, '\xFF');
    std::string key = MD5(input).substr(0, keyLength_);
    // Each round digests only the keyLength_ bytes that were kept, unlike ComputeOwnerKey, which
    // repeats with the full digest and cuts at the end.
    for (int round = 0; RepeatsDigests() && round < extraDigests; ++round)
        key = MD5(key).substr(0, keyLength_);
    return key;
}

std::string GAStandardSecurityHandler::ComputeOwnerKey(std::string_view password) const
{
    std::string key = MD5(padded(password));
    for (int round = 0; RepeatsDigests() && round < extraDigests; ++round)
        key = MD5(key);
    return key.substr(0, keyLength_);
}

std::string GAStandardSecurityHandler::ComputeOwnerEntry() const
{
    // Without an owner password the user password takes its place, so it then opens the file with
    // owner access.
    const std::string key = ComputeOwnerKey(ownerPassword_.empty() ? userPassword_ : ownerPassword_);
    // The entry is the user password encrypted with the owner key. That is how FindUserPassword
    // can get it back from the owner password alone.
    std::string entry = padded(userPassword_);
    for (int pass = 0; pass < (RepeatsDigests() ? encryptionPasses : 1); ++pass)
        applyRC4(entry, key, pass);
    return entry;
}

std::string GAStandardSecurityHandler::ComputeUserEntry(std::string_view password) const
{
    const std::string key = ComputeFileKey(password);
    // Older revisions encrypt the padding itself, later ones a digest of 16 bytes that includes
    // the document identifier.
    std::string entry = RepeatsDigests() ? MD5(std::string(padding) + documentID_) : std::string(padding);
    for (int pass = 0; pass < (RepeatsDigests() ? encryptionPasses : 1); ++pass)
        applyRC4(entry, key, pass);
    // Fills the 16 bytes of a digest up with zeros to 32. The older form has that length already.
    entry.resize(padding.size());
    return entry;
}

bool GAStandardSecurityHandler::IsUserPassword(std::string_view password) const
{
    // From the third revision on, only the digest counts; arbitrary bytes fill up the entry.
    const std::size_t compared = RepeatsDigests() ? MD5Size : padding.size();
    return ComputeUserEntry(password).compare(0, compared, userEntry_, 0, compared) == 0;
}

std::optional<std::string> GAStandardSecurityHandler::FindUserPassword(std::string_view ownerPassword) const
{
    const std::string key = ComputeOwnerKey(ownerPassword);
    std::string user = ownerEntry_;
    // Takes back the passes of ComputeOwnerEntry, from 19 down to 0, or the single one of older
    // revisions.
    for (int pass = RepeatsDigests() ? encryptionPasses - 1 : 0; pass >= 0; --pass)
        applyRC4(user, key, pass);
    // A wrong owner password yields meaningless bytes, which fail this test. A right one yields
    // the user password in its padded form of 32 bytes, which padded leaves unchanged, so it works
    // like the short form.
    return IsUserPassword(user) ? std::optional(user) : std::nullopt;
}

void GAStandardSecurityHandler::Authenticate(std::string_view password)
{
    const bool isUser = !password.empty() && IsUserPassword(password);
    // If the empty password fits, the document opens even though the given one is wrong.
    userAccess_ = isUser || IsUserPassword({});
    if (isUser)
        userPassword_ = password;
    // Tried even when the password has passed as the user password, because one password may serve
    // for both.
    if (const auto user = password.empty() ? std::nullopt : FindUserPassword(password)) {
        // The file key is computed from the user password, so the one recovered from the owner
        // entry has to be kept.
        if (!userAccess_)
            userPassword_ = *user;
        userAccess_ = ownerAccess_ = true;
    } else if (userAccess_) {
        // The empty password has owner access if the file was made with neither password.
        ownerAccess_ = FindUserPassword({}).has_value();
    }
    if (!userAccess_)
        throw GAExLowLevel(GError::WrongPassword);
    if (ownerAccess_ && password != userPassword_)
        ownerPassword_ = password;
    // Has to come last, when it is settled which user password applies.
    fileKey_ = ComputeFileKey(userPassword_);
}

// ---- Strings and streams

std::string GAStandardSecurityHandler::ObjectKey(GAObjectID id, Method method) const
{
    // Version 5 uses the file key for all objects; the older versions mix in the object's number
    // and generation.
    if (version_ == GAEncryptionVersion::LongKey)
        return fileKey_;
    // Object 10 of generation 0 adds the bytes 0A 00 00 00 00, so equal texts in different objects
    // are encrypted differently.
    std::string input = fileKey_ + lowBytes(id.number, 3) + lowBytes(id.generation, 2);
    if (method == Method::AES)
        input += "sAlT";
    // The length of the object number and the generation.
    constexpr std::size_t addedLength = 5;
    // A file key of 5 bytes gives an object key of 10. One of 16 would give 21 and stops at the 16
    // bytes of the digest.
    return MD5(input).substr(0, std::min(keyLength_ + addedLength, MD5Size));
}

GSource GAStandardSecurityHandler::NewStream(GSource source, GAObjectID id, Method method, bool encrypt) const
{
    // The direction matters only for AES, as RC4 does the same both ways.
    if (method == Method::RC4)
        return NewRC4Stream(std::move(source), ObjectKey(id, method));
    if (method == Method::AES)
        return NewAESStream(std::move(source), ObjectKey(id, method),
                            encrypt ? GCipherDirection::Encrypt : GCipherDirection::Decrypt);
    // Identity and Unset end here and leave the data as they are.
    return source;
}

GSource GAStandardSecurityHandler::NewEncryptStream(GSource source, GAObjectID id) const
{
    return NewStream(std::move(source), id, EffectiveMethod(streams_), true);
}

GSource GAStandardSecurityHandler::NewDecryptStream(GSource source, GAObjectID id) const
{
    return NewStream(std::move(source), id, EffectiveMethod(streams_), false);
}

void GAStandardSecurityHandler::EncryptString(std::string &bytes, GAObjectID id) const
{
    // In AES the text grows by the vector and the filling of the last block: 5 bytes become 32.
    bytes = NewStream(NewMemoryInStream(GBytes(std::move(bytes))), id, EffectiveMethod(strings_), true)
                ->ReadAll(std::numeric_limits<std::uint64_t>::max());
}

void GAStandardSecurityHandler::DecryptString(std::string &bytes, GAObjectID id) const
{
    // Some programs add plain texts to an encrypted file. A text in AES is a vector and whole blocks, one of them at least.
    constexpr std::size_t block = 16;
    const Method method = EffectiveMethod(strings_);
    // A text of 20 or 40 bytes can't come from AES and stays as it is. RC4 keeps the length, so
    // there a plain text can't be told apart.
    if (method == Method::AES && (bytes.size() < 2 * block || bytes.size() % block != 0))
        return;
    bytes = NewStream(NewMemoryInStream(GBytes(std::move(bytes))), id, method, false)
                ->ReadAll(std::numeric_limits<std::uint64_t>::max());
}

// ---- New passwords and settings

using Algorithm = GAEncryptionSettings::Algorithm;

// Bits are counted from 1, as the PDF standard does.
static constexpr int bit(int number)
{
    // So bit(3) is 4, and bit(13) - 1 is 4095, the lower twelve bits; its complement below covers
    // bits 13 to 32.
    return 1 << (number - 1);
}

// The standard wants bits 7, 8 and 13 to 32 set.
static constexpr int reservedBits = bit(7) | bit(8) | ~(bit(13) - 1);
static constexpr int mayPrint = bit(GAPermissionBit::Print);
static constexpr int mayChange = bit(GAPermissionBit::Change);
static constexpr int mayCopy = bit(GAPermissionBit::Copy);
static constexpr int mayAnnotate = bit(GAPermissionBit::Annotate);
static constexpr int mayFillInForms = bit(GAPermissionBit::FillInForms);
static constexpr int mayReadAloud = bit(GAPermissionBit::Accessibility);
static constexpr int mayAssemble = bit(GAPermissionBit::Assemble);
static constexpr int mayPrintFinely = bit(GAPermissionBit::PrintHighResolution);
static constexpr int everything =
    mayPrint | mayChange | mayCopy | mayAnnotate | mayFillInForms | mayReadAloud | mayAssemble | mayPrintFinely;

GAStandardSecurityHandler::GAStandardSecurityHandler(std::string userPassword, std::string ownerPassword, std::string documentID,
                                                     GAEncryptionSettings settings)
    : permissions_(everything), userAccess_(true), ownerAccess_(true), documentID_(std::move(documentID))
{
    // A new handler has no algorithm to keep. Choosing one here also makes the settings differ
    // from the default, without which ChangePasswords would skip ApplySettings and leave version
    // and revision unset.
    if (settings.algorithm == Algorithm::Keep)
        settings.algorithm = Algorithm::AESWith128Bits;
    ChangePasswords(std::move(userPassword), std::move(ownerPassword), settings);
}

void GAStandardSecurityHandler::ChangePasswords(std::optional<std::string> user, std::optional<std::string> owner,
                                                std::optional<GAEncryptionSettings> settings)
{
    if (!ownerAccess_)
        throw GAExLowLevel(GError::OwnerPasswordNeeded);
    if (version_ == GAEncryptionVersion::LongKey)
        throw GAExLowLevel(GError::EncryptionChangeUnsupported);
    // A missing value keeps the old password, an empty one removes it.
    ownerPassword_ = owner.value_or(ownerPassword_);
    userPassword_ = user.value_or(userPassword_);
    // An owner password equal to the user password sets nobody apart, so it counts as none, and
    // ApplyPermissions then ignores the restrictions.
    if (ownerPassword_ == userPassword_)
        ownerPassword_.clear();
    // The passwords have to be in place already, because ApplyPermissions asks whether there is
    // one for the owner.
    if (settings && *settings != GAEncryptionSettings())
        ApplySettings(*settings);
    // The permissions are part of the file key, so the reserved bits must be in before the entries
    // are computed.
    permissions_ |= reservedBits;
    // These three keep their order: the user entry and the file key are both computed from the
    // owner entry.
    ownerEntry_ = ComputeOwnerEntry();
    userEntry_ = ComputeUserEntry(userPassword_);
    fileKey_ = ComputeFileKey(userPassword_);
}

void GAStandardSecurityHandler::ApplySettings(const GAEncryptionSettings &settings)
{
    // Comes first, because the choice of the version below depends on it.
    if (settings.metadata != GAEncryptionSettings::Metadata::Keep)
        encryptMetadata_ = settings.metadata == GAEncryptionSettings::Metadata::Encrypted;
    if (settings.algorithm == Algorithm::RC4With40Bits) {
        // With the 40-bit algorithm the metadata are always encrypted.
        encryptMetadata_ = true;
        version_ = GAEncryptionVersion::ShortRC4;
        revision_ = GAEncryptionRevision::First;
        keyLength_ = shortKeyLength;
    } else if (settings.algorithm != Algorithm::Keep) {
        const bool usesAES = settings.algorithm == Algorithm::AESWith128Bits;
        // RC4 with 128 bits needs crypt filters only to leave the metadata readable; otherwise
        // LongRC4 does.
        const bool needsFilters = usesAES || !encryptMetadata_;
        version_ = needsFilters ? GAEncryptionVersion::CryptFilters : GAEncryptionVersion::LongRC4;
        revision_ = needsFilters ? GAEncryptionRevision::CryptFilters : GAEncryptionRevision::RepeatedDigests;
        keyLength_ = longestKeyLength;
        streams_ = strings_ = usesAES ? Method::AES : Method::RC4;
    }
    // Follows the choice of the revision, which decides which permission bits exist.
    ApplyPermissions(settings);
    Validate();
}

void GAStandardSecurityHandler::ApplyPermissions(const GAEncryptionSettings &settings)
{
    // Without an owner password, whoever opens the file has owner access, so the wanted
    // restrictions are dropped.
    if (ownerPassword_.empty()) {
        permissions_ = everything & ~mayAssemble;
        return;
    }
    const bool isOld = settings.algorithm == Algorithm::RC4With40Bits;
    // notOld looks at the algorithm this save asks for, newer at the revision in force. They
    // differ when an old file keeps its algorithm.
    const auto notOld = [isOld](int bits) { return isOld ? 0 : bits; };
    const auto newer = [this](int bits) { return RepeatsDigests() ? bits : 0; };
    // The setting's number is the index into the list, so each list must follow the order of its
    // enum in GAEncryptionSettings. Keep, being 0, changes nothing, and None clears the whole
    // group.
    const auto replace = [this](auto setting, int cleared, std::initializer_list<int> byValue) {
        const int field = static_cast<int>(setting);
        if (field != 0)
            permissions_ = (permissions_ & ~cleared) | (field < static_cast<int>(byValue.size()) ? byValue.begin()[field] : 0);
    };
    // LowResolution is 2 and gives mayPrint. HighResolution is 3 and adds mayPrintFinely, if the
    // revision knows that bit.
    replace(settings.printing, mayPrint | mayPrintFinely, {0, 0, mayPrint, mayPrint | newer(mayPrintFinely)});
    replace(settings.changes, mayChange | mayAnnotate | mayFillInForms | mayAssemble,
            {0, 0, notOld(mayAssemble), notOld(mayFillInForms), isOld ? mayChange : 0, mayAnnotate | newer(mayFillInForms),
             mayChange | mayAnnotate | newer(mayFillInForms)});
    replace(settings.copying, mayCopy | mayReadAloud, {0, 0, mayCopy | newer(mayReadAloud), notOld(mayReadAloud)});
}

void GAStandardSecurityHandler::WriteEncryptDictionary(GADict encrypt) const
{
    encrypt.Put(kNameFilter, kNameStandard);
    encrypt.Put(kNameV, version_);
    // Counts bits, 128 for a key of 16 bytes, while the Length in the filter below counts bytes.
    // ReadKeyLength expects both that way.
    encrypt.Put(kNameLength, static_cast<int>(keyLength_ * 8));
    encrypt.Put(kNameR, revision_);
    encrypt.Put(kNameP, permissions_);
    encrypt.Put(kNameU, GAString(userEntry_));
    encrypt.Put(kNameO, GAString(ownerEntry_));
    // The dictionary may hold entries from earlier use, and versions without crypt filters must
    // not keep them.
    for (const GNameAtom key : {kNameEncryptMetadata, kNameStmF, kNameStrF, kNameCF})
        encrypt.Remove(key);
    if (version_ != GAEncryptionVersion::CryptFilters)
        return;
    encrypt.Put(kNameEncryptMetadata, encryptMetadata_);
    const auto nameOf = [](Method method) {
        if (method == Method::Unset)
            return GAObject();
        return GAObject(method == Method::Identity ? kNameIdentity : kNameStdCF);
    };
    encrypt.Put(kNameStmF, nameOf(streams_));
    encrypt.Put(kNameStrF, nameOf(strings_));
    // Streams and strings share this one filter, which fits ApplySettings, where both get the same
    // method.
    const GADict standard{{kNameCFM, streams_ == Method::AES ? kNameAESV2 : kNameV2},
                          {kNameLength, static_cast<int>(keyLength_)}};
    encrypt.Put(kNameCF, GADict{{kNameStdCF, standard}});
}
