#include "pdf/objects/long_key.h"

#include "pdf/objects/digest.h"
#include "pdf/objects/encryption_numbers.h"

#include <numeric>

// A U or an O entry holds the password's digest and two salts: one for it, one for the key around the file's key.
static constexpr std::size_t digestSize = 32;
static constexpr std::size_t saltSize = 8;
static constexpr std::size_t entrySize = digestSize + 2 * saltSize;

// AES works on blocks of this many bytes.
static constexpr std::size_t blockSize = 16;

// Revision 6 makes guessing slow: at least 64 rounds, each of them with the digest that the one before chose.
static std::string harden(std::string key, std::string_view password, std::string_view userEntry)
{
    constexpr int leastRounds = 64;
    constexpr int repetitions = 64;
    for (int round = 0;; ++round) {
        const std::string once = std::string(password) + key + std::string(userEntry);
        std::string repeated;
        for (int i = 0; i < repetitions; ++i)
            repeated += once;
        const std::string mixed = EncryptBlocks(repeated, std::string_view(key).substr(0, blockSize),
                                                std::string_view(key).substr(blockSize, blockSize));
        const int sum = std::accumulate(mixed.begin(), mixed.begin() + blockSize, 0,
                                        [](int total, char byte) { return total + static_cast<unsigned char>(byte); });
        key = SHA2(mixed, 256 + 128 * (sum % 3));
        if (round >= leastRounds - 1 && static_cast<unsigned char>(mixed.back()) <= round - 31)
            return key.substr(0, digestSize);
    }
}

static std::string hash(std::string_view password, std::string_view salt, std::string_view userEntry, int revision)
{
    const std::string first = SHA2(std::string(password) + std::string(salt) + std::string(userEntry), 256);
    return revision == GAEncryptionRevision::LongKey ? first : harden(first, password, userEntry);
}

static std::optional<std::string> unlock(std::string_view password, std::string_view entry, std::string_view lockedKey,
                                         std::string_view userEntry, int revision)
{
    const std::string_view digestSalt = entry.substr(digestSize, saltSize);
    const std::string_view keySalt = entry.substr(digestSize + saltSize, saltSize);
    if (hash(password, digestSalt, userEntry, revision) != entry.substr(0, digestSize))
        return std::nullopt;
    return DecryptBlocks(lockedKey, hash(password, keySalt, userEntry, revision), std::string(blockSize, '\0'));
}

static std::string bytesIn(const GADict &encrypt, const char *key, std::size_t size)
{
    const std::string &bytes = encrypt.GetString(GNameAtom(key)).GetBytes();
    if (bytes.size() < size)
        throw GAExLowLevel(GError::BadEncryptDictionary);
    return bytes.substr(0, size);
}

std::optional<GALongKey> FindLongKey(const GADict &encrypt, int revision, std::string_view password)
{
    constexpr std::size_t longestPassword = 127;
    constexpr std::size_t keySize = 32;
    password = password.substr(0, longestPassword);
    const std::string user = bytesIn(encrypt, "U", entrySize);
    const std::string owner = bytesIn(encrypt, "O", entrySize);
    if (const auto key = unlock(password, owner, bytesIn(encrypt, "OE", keySize), user, revision))
        return GALongKey{*key, true};
    if (const auto key = unlock(password, user, bytesIn(encrypt, "UE", keySize), {}, revision))
        return GALongKey{*key, false};
    return std::nullopt;
}
