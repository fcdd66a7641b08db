#include "pdf/objects/long_key.h"

#include "pdf/objects/digest.h"

#include <numeric>

// Revision 6 makes guessing slow: at least 64 rounds, each of them with the digest that the one before chose.
static std::string harden(std::string key, std::string_view password, std::string_view userEntry)
{
    for (int round = 0;; ++round) {
        const std::string once = std::string(password) + key + std::string(userEntry);
        std::string repeated;
        for (int i = 0; i < 64; ++i)
            repeated += once;
        const std::string mixed =
            EncryptBlocks(repeated, std::string_view(key).substr(0, 16), std::string_view(key).substr(16, 16));
        const int sum = std::accumulate(mixed.begin(), mixed.begin() + 16, 0,
                                        [](int total, char byte) { return total + static_cast<unsigned char>(byte); });
        key = SHA2(mixed, 256 + 128 * (sum % 3));
        if (round >= 63 && static_cast<unsigned char>(mixed.back()) <= round - 31)
            return key.substr(0, 32);
    }
}

static std::string hash(std::string_view password, std::string_view salt, std::string_view userEntry, int revision)
{
    const std::string first = SHA2(std::string(password) + std::string(salt) + std::string(userEntry), 256);
    return revision == 5 ? first : harden(first, password, userEntry);
}

// An entry holds the password's hash and two salts: one for it, one for the key around the file's key.
static std::optional<std::string> unlock(std::string_view password, std::string_view entry, std::string_view lockedKey,
                                         std::string_view userEntry, int revision)
{
    if (hash(password, entry.substr(32, 8), userEntry, revision) != entry.substr(0, 32))
        return std::nullopt;
    return DecryptBlocks(lockedKey, hash(password, entry.substr(40, 8), userEntry, revision), std::string(16, '\0'));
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
    password = password.substr(0, 127);
    const std::string user = bytesIn(encrypt, "U", 48);
    const std::string owner = bytesIn(encrypt, "O", 48);
    if (const auto key = unlock(password, owner, bytesIn(encrypt, "OE", 32), user, revision))
        return GALongKey{*key, true};
    if (const auto key = unlock(password, user, bytesIn(encrypt, "UE", 32), {}, revision))
        return GALongKey{*key, false};
    return std::nullopt;
}
