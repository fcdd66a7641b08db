#include "pdf/objects/md5.h"

#include <openssl/evp.h>

#include <new>

std::string MD5(std::string_view bytes)
{
    static const EVP_MD *const algorithm = EVP_MD_fetch(nullptr, "MD5", nullptr);
    std::string digest(16, '\0');
    if (!EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char *>(digest.data()), nullptr, algorithm, nullptr))
        throw std::bad_alloc();
    return digest;
}
