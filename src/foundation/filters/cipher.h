#pragma once

#include "foundation/streams/stream.h"

#include <array>

enum class GCipherDirection { Encrypt, Decrypt };

// RC4 is its own inverse.
class GRC4
{
public:
    explicit GRC4(std::string_view key);
    void Apply(std::span<char> bytes);

private:
    std::array<unsigned char, 256> state_;
    unsigned char i_ = 0;
    unsigned char j_ = 0;
};

GSource NewRC4Stream(GSource source, std::string key);

// AES in CBC mode, with a key of 16, 24 or 32 bytes; any other length throws BadKeyLength. The encrypted bytes begin with the
// initialization vector. Encrypting without one chooses it at random. Decrypting is as tolerant as other programs are: invalid
// padding stays, and an incomplete last block is left out.
GSource NewAESStream(GSource source, std::string key, GCipherDirection direction, std::string vector = {});

// The same in ECB mode: every block is ciphered on its own, and there is no vector.
GSource NewAESCodebookStream(GSource source, std::string key, GCipherDirection direction);
