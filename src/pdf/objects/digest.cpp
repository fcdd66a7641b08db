/*
 * Computes digests and runs AES over whole blocks through OpenSSL's EVP functions. The digest
 * functions choose an algorithm and share one helper, as do both cipher directions. Failures of
 * OpenSSL surface as std::bad_alloc.
 */
#include "pdf/objects/digest.h"

#include <openssl/evp.h>

#include <memory>
#include <new>

static const unsigned char *bytesOf(std::string_view text)
{
    return reinterpret_cast<const unsigned char *>(text.data());
}

static std::string digest(std::string_view bytes, const EVP_MD *algorithm, std::size_t size)
{
    std::string result(size, '\0');
    if (!EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char *>(result.data()), nullptr, algorithm, nullptr))
        throw std::bad_alloc();
    return result;
}

std::string MD5(std::string_view bytes)
{
    static const EVP_MD *const algorithm = EVP_MD_fetch(nullptr, "MD5", nullptr);
    return digest(bytes, algorithm, MD5Size);
}

std::string SHA2(std::string_view bytes, int bits)
{
    // The size follows from the bits, 256 giving 32 bytes. Values other than 256 and 384 select
    // SHA-512, so callers must keep to the three sizes.
    if (bits == 256)
        return digest(bytes, EVP_sha256(), bits / 8);
    return digest(bytes, bits == 384 ? EVP_sha384() : EVP_sha512(), bits / 8);
}

static std::string cipherBlocks(std::string_view blocks, std::string_view key, std::string_view vector, bool encrypt)
{
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // A key that is not 16 bytes long must have 32, because AES-256 reads that many; the vector
    // needs 16.
    const EVP_CIPHER *algorithm = key.size() == 16 ? EVP_aes_128_cbc() : EVP_aes_256_cbc();
    // One spare block leaves room for what EVP_CipherUpdate may write; the resize below cuts it
    // off again.
    std::string result(blocks.size() + 16, '\0');
    int written = 0;
    // Padding must be off before the update, or decryption would hold back the last block. Without
    // it, whole blocks need no final call.
    if (!context || !EVP_CipherInit_ex(context.get(), algorithm, nullptr, bytesOf(key), bytesOf(vector), encrypt) ||
        !EVP_CIPHER_CTX_set_padding(context.get(), 0) ||
        !EVP_CipherUpdate(context.get(), reinterpret_cast<unsigned char *>(result.data()), &written, bytesOf(blocks),
                          static_cast<int>(blocks.size())))
        throw std::bad_alloc();
    result.resize(written);
    return result;
}

std::string EncryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector)
{
    return cipherBlocks(blocks, key, vector, true);
}

std::string DecryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector)
{
    return cipherBlocks(blocks, key, vector, false);
}
