/*
 * Encrypts or decrypts data while they are read, with RC4 or AES, each as a GSource wrapped around
 * another. RC4 changes the bytes in the caller's buffer and carries its state from one Read to the
 * next. AES gathers the blocks of its source in held_, ciphers whole blocks of 16 bytes and treats
 * the last one apart, since padding is added or removed there. Both can begin again: RC4 rebuilds
 * its state from the kept key, AES runs Start once more.
 */
#include "foundation/filters/cipher.h"

#include "foundation/errors/exception.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <numeric>
#include <optional>

// Shuffles the numbers 0 to 255 under control of the key. Sums wrap at 256 because j is a single
// byte. An empty key leaves the numbers in order; without that test the remainder by key.size()
// would divide by zero.
GRC4::GRC4(std::string_view key)
{
    std::iota(state_.begin(), state_.end(), 0);
    unsigned char j = 0;
    for (int i = 0; i < 256 && !key.empty(); ++i) {
        j += state_[i] + static_cast<unsigned char>(key[i % key.size()]);
        std::swap(state_[i], state_[j]);
    }
}

// i_ and j_ live on between calls, so the data may be cut anywhere: 10 bytes and then 6 give the
// same result as 16 at once.
void GRC4::Apply(std::span<char> bytes)
{
    for (char &byte : bytes) {
        j_ += state_[++i_];
        std::swap(state_[i_], state_[j_]);
        byte ^= static_cast<char>(state_[static_cast<unsigned char>(state_[i_] + state_[j_])]);
    }
}

namespace {
class RC4Stream : public GInStream
{
public:
    // cipher_ is made from key_, since key has been moved from by then. This needs key_ to be
    // declared in front of cipher_.
    RC4Stream(GSource source, std::string key) : source_(std::move(source)), key_(std::move(key)), cipher_(key_) {}

    std::size_t Read(std::span<char> out) override
    {
        const std::size_t count = source_->Read(out);
        cipher_.Apply(out.first(count));
        return count;
    }
    void Rewind() override
    {
        source_->Rewind();
        cipher_ = GRC4(key_);
    }

private:
    GSource source_;
    std::string key_;
    GRC4 cipher_;
};

constexpr std::size_t kAESBlock = 16;

class AESStream : public GFilterStream
{
public:
    // Without a vector the blocks are not chained.
    AESStream(GSource source, std::string key, GCipherDirection direction, std::optional<std::string> vector);
    // Overwrites the key in a way that the compiler may not drop as a useless store.
    ~AESStream() override { OPENSSL_cleanse(key_.data(), key_.size()); }

protected:
    bool Produce(std::string &out) override;
    void Restart() override { started_ = ended_ = false; }

private:
    const EVP_CIPHER *ChooseCipher() const;
    bool Start(std::string &out);
    void Apply(std::string_view bytes, std::string &out);

    bool IsEncrypting() const { return direction_ == GCipherDirection::Encrypt; }

    std::string key_;
    // No value selects ECB. Any string, even an empty one, selects CBC.
    std::optional<std::string> vector_;
    // The latest block of the source. It is held back because the last one is padded.
    std::string held_;
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher_;
    GCipherDirection direction_;
    bool started_ = false;
    bool ended_ = false;
};

AESStream::AESStream(GSource source, std::string key, GCipherDirection direction, std::optional<std::string> vector)
    : GFilterStream(std::move(source)), key_(std::move(key)), vector_(std::move(vector)),
      cipher_(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free), direction_(direction)
{
    // ChooseCipher relies on this check: it takes every size other than 16 and 24 for 32.
    if (key_.size() != 16 && key_.size() != 24 && key_.size() != 32)
        throw GSimpleException(GError::BadKeyLength);
    // A vector passed for decrypting is ignored, since Start reads it from the source.
    if (!IsEncrypting() || !vector_)
        return;
    // The random choice falls here and not in Start, so that a restart encrypts to the same bytes
    // again.
    if (vector_->empty()) {
        vector_->resize(kAESBlock);
        if (RAND_bytes(reinterpret_cast<unsigned char *>(vector_->data()), kAESBlock) != 1)
            throw GSimpleException(GError::CannotEncode);
    }
    if (vector_->size() != kAESBlock)
        throw GSimpleException(GError::CannotEncode);
}

const EVP_CIPHER *AESStream::ChooseCipher() const
{
    if (key_.size() == 16)
        return vector_ ? EVP_aes_128_cbc() : EVP_aes_128_ecb();
    if (key_.size() == 24)
        return vector_ ? EVP_aes_192_cbc() : EVP_aes_192_ecb();
    return vector_ ? EVP_aes_256_cbc() : EVP_aes_256_ecb();
}

// Returns false when there is nothing to decrypt.
bool AESStream::Start(std::string &out)
{
    held_.clear();
    if (vector_ && IsEncrypting()) {
        out += *vector_;
    } else if (vector_) {
        // The string passed in may have any length, so it is brought to one block before it is
        // read over.
        vector_->resize(kAESBlock);
        if (source_->Read(*vector_) < kAESBlock)
            return false;
    }
    const auto *const key = reinterpret_cast<const unsigned char *>(key_.data());
    const auto *const vector = vector_ ? reinterpret_cast<const unsigned char *>(vector_->data()) : nullptr;
    if (EVP_CipherInit_ex(cipher_.get(), ChooseCipher(), nullptr, key, vector, IsEncrypting()) != 1)
        throw GSimpleException(GError::BadKeyLength);
    // Produce and removePadding deal with the padding. With it switched off here, EVP_CipherUpdate
    // hands back all whole blocks at once and no final call is needed.
    EVP_CIPHER_CTX_set_padding(cipher_.get(), 0);
    return true;
}

void AESStream::Apply(std::string_view bytes, std::string &out)
{
    const std::size_t before = out.size();
    // Leaves room for one block more than the input, as EVP_CipherUpdate may require; afterwards
    // the string is cut to what was written.
    out.resize(before + bytes.size() + kAESBlock);
    int written = 0;
    if (EVP_CipherUpdate(cipher_.get(), reinterpret_cast<unsigned char *>(out.data() + before), &written,
                         reinterpret_cast<const unsigned char *>(bytes.data()), static_cast<int>(bytes.size())) != 1)
        throw GSimpleException(IsEncrypting() ? GError::CannotEncode : GError::InvalidData);
    out.resize(before + written);
}

// Takes n bytes off the end if the last n all have the value n, up to 16. If only the last three
// bytes are 3, the last other byte is at 12, and 12 + 3 + 1 = 16 fits. With only two, the sum is
// 17 and the block stays. A block of sixteen 16s vanishes, because npos counts as -1 in the sum.
// The block must not be empty.
static void removePadding(std::string &block)
{
    const std::size_t padding = static_cast<unsigned char>(block.back());
    if (padding <= kAESBlock && block.find_last_not_of(block.back()) + padding + 1 <= block.size())
        block.resize(block.size() - padding);
}

// The call that returns false may still have appended the final bytes to out.
bool AESStream::Produce(std::string &out)
{
    if (ended_)
        return false;
    if (!started_ && !Start(out))
        return false;
    started_ = true;

    const std::string_view block = NextBlock();
    held_ += block;
    ended_ = block.empty();
    if (!ended_) {
        // Keeps 1 to 16 bytes back: of 32 held bytes, 31 / 16 * 16 = 16 are ready, of 33 there are
        // 32.
        const std::size_t ready = (held_.size() - 1) / kAESBlock * kAESBlock;
        Apply(std::string_view(held_).substr(0, ready), out);
        held_.erase(0, ready);
    } else if (IsEncrypting()) {
        // 5 held bytes get 11 bytes of the value 11. A full block, or no data at all, gets 16
        // more, so that there is padding to remove in every case.
        held_.append(kAESBlock - held_.size() % kAESBlock, static_cast<char>(kAESBlock - held_.size() % kAESBlock));
        Apply(held_, out);
    } else if (held_.size() == kAESBlock) {
        // Deciphered apart from out, so that removePadding sees this block alone.
        std::string last;
        Apply(held_, last);
        removePadding(last);
        out += last;
    }
    return !ended_;
}
} // namespace

GSource NewRC4Stream(GSource source, std::string key)
{
    return std::make_unique<RC4Stream>(std::move(source), std::move(key));
}

GSource NewAESStream(GSource source, std::string key, GCipherDirection direction, std::string vector)
{
    return std::make_unique<AESStream>(std::move(source), std::move(key), direction, std::move(vector));
}

GSource NewAESCodebookStream(GSource source, std::string key, GCipherDirection direction)
{
    return std::make_unique<AESStream>(std::move(source), std::move(key), direction, std::nullopt);
}
