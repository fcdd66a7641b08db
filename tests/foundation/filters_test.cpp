/*
 * Checks the stream filters in both directions: hex, ASCII85, run length, Flate, LZW, predictors
 * and ciphers. Fixed examples pin down the formats, and round trips over generated data cover
 * sizes around block and buffer limits. Nearly all go through run or drain, so the output must
 * also be the same after a rewind; errors are caught by errorOf and compared by code.
 */
#include "foundation/errors/exception.h"
#include "foundation/filter_testing.h"
#include "foundation/filters/ascii85.h"
#include "foundation/filters/cipher.h"
#include "foundation/filters/flate.h"
#include "foundation/filters/hex.h"
#include "foundation/filters/lzw.h"
#include "foundation/filters/predictor.h"
#include "foundation/filters/run_length.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(TextFilters, Decode)
{
    // White space, including form feed and the zero byte, is skipped, and ">" ends the data. The
    // digits are 61, 62 and a lone 6, which is filled up to 60, the backquote.
    EXPECT_EQ(run<GHexDecode>("61\f6 \n2\0 6> rest"s), "ab`");
    EXPECT_EQ(run<GHexDecode>("616"), "a`");
    // Five digits give four bytes, and "z" stands for four zero bytes. White space may even
    // separate "~" from ">". In the next line two digits without an end mark give one byte.
    EXPECT_EQ(run<GASCII85Decode>("9jqo^ z\n ~\n>rest"), "Man \0\0\0\0"s);
    EXPECT_EQ(run<GASCII85Decode>("9j"), "M");
    EXPECT_EQ(errorOf([] { return run<GHexDecode>("6Z"); }), GError::InvalidData);
    // "z" is valid only between groups, not inside one.
    EXPECT_EQ(errorOf([] { return run<GASCII85Decode>("9jzqo~>"); }), GError::InvalidData);
    // "s8W-!" is the largest group, 4294967295, so the one after it no longer fits in 32 bits.
    EXPECT_EQ(errorOf([] { return run<GASCII85Decode>("s8W-\"~>"); }), GError::InvalidData);
    // A single digit left over doesn't hold even one byte.
    EXPECT_EQ(errorOf([] { return run<GASCII85Decode>("9~>"); }), GError::UnexpectedEnd);
}

TEST(Streams, TakeLittleMemoryForLittleData)
{
    // The limit passed to ReadAll must not be reserved in advance: drain passes 1 << 30 for even
    // the smallest data.
    EXPECT_LT(NewMemoryInStream(GBytes("Man"))->ReadAll(3).capacity(), 100u);
}

TEST(RunLength, FollowsItsFormat)
{
    // Length 2 announces three bytes to copy, and 0xFE, or 254, announces 257 - 254 = 3 copies of
    // the next one. 0x80 ends the data. The literal is split because "D" would otherwise be read
    // as part of the hex escape.
    EXPECT_EQ(run<GRunLengthDecode>("\2ABC\xFE"
                                    "D\x80rest"),
              "ABCDDD");
    // 0xFD, or 253, stands for four copies of "A", since 257 - 253 = 4. The lone "B" follows as a
    // literal of length byte 0.
    EXPECT_EQ(run<GRunLengthEncode>("AAAAB"), "\xFD"
                                              "A\0B\x80"s);
    EXPECT_EQ(run<GRunLengthEncode>("ABCCCD"), "\1AB\xFE"
                                               "C\0D\x80"s);
    EXPECT_EQ(run<GRunLengthEncode>(""), "\x80");
}

TEST(Filters, GiveBackWhatWasEncoded)
{
    // 127 to 129 surround the longest run that one length byte can describe, 128. The last two
    // sizes exceed 64 KiB.
    for (const std::size_t size : {0, 1, 5, 127, 128, 129, 300, 70'000, 200'001}) {
        for (const int values : {1, 2, 256}) {
            const std::string data = makeNoise(size, values);
            EXPECT_TRUE(run<GHexDecode>(run<GHexEncode>(data)) == data) << size;
            EXPECT_TRUE(run<GASCII85Decode>(run<GASCII85Encode>(data)) == data) << size;
            EXPECT_TRUE(run<GRunLengthDecode>(run<GRunLengthEncode>(data)) == data) << size;
            const std::string packed = run<GFlateEncode>(data);
            EXPECT_TRUE(run<GFlateDecode>(packed) == data) << size;
            EXPECT_TRUE(run<GFlateDecode>(Deflate(data)) == data) << size;
        }
    }
    // Empty input gives no output at all, not even a zlib header, and the loop above shows that
    // this decodes back to nothing.
    EXPECT_EQ(run<GFlateEncode>(""), "");
}

TEST(Flate, GivesWhatDamagedDataStillHold)
{
    const std::string data = makeNoise(100'000, 4);
    const std::string packed = Deflate(data);
    const std::string cut = packed.substr(0, packed.size() / 2);
    const std::string part = run<GFlateDecode>(cut);
    // Four equally likely values take about two bits each, so half of the packed data should hold
    // roughly half of the bytes. The test asks for a third, and that what comes out is a true
    // beginning of the data.
    EXPECT_GT(part.size(), data.size() / 3);
    EXPECT_TRUE(data.starts_with(part));
    // A stray byte after the end of the compressed data is ignored.
    EXPECT_TRUE(run<GFlateDecode>(packed + "\r") == data);
    // The limit is one byte below the real size. ReadAll must report this instead of returning a
    // shortened result.
    EXPECT_EQ(errorOf([&] { return GFlateDecode(over(packed)).ReadAll(data.size() - 1); }), GError::InvalidData);
    EXPECT_EQ(errorOf([] { return run<GFlateDecode>("garbage"); }), GError::BadCompressedData);
}

// Codes of 9 bits, the highest bit first.
static std::string packCodes(std::initializer_list<int> codes)
{
    std::string bytes;
    int window = 0;
    int bits = 0;
    for (const int code : codes) {
        window = window << 9 | code;
        // At most 7 bits wait between codes. Bits already written stay higher up in the window and
        // drop out in the cast to char. For 256 and 65 the first bytes are 0x80 and 0x10, with the
        // bits 01 left over.
        for (bits += 9; bits >= 8; bits -= 8)
            bytes.push_back(static_cast<char>(window >> (bits - 8)));
    }
    // The last bits are moved to the top of a final byte and followed by zeros.
    bytes.push_back(static_cast<char>(window << (8 - bits)));
    return bytes;
}

TEST(LZW, Decodes)
{
    // 256 clears the table and 257 ends the data. The first new entry is 258, here "AB".
    EXPECT_EQ(run<GLZWDecode>(packCodes({256, 65, 66, 258, 257})), "ABAB");
    // Each of 258 and 259 is used just before it is complete. It then means the previous text plus
    // its own first character: "A", "AA", "AAA", six in all.
    EXPECT_EQ(run<GLZWDecode>(packCodes({256, 65, 258, 259})), "AAAAAA");
    // The data may start without a clear code, repeat it, and stop without an end code.
    EXPECT_EQ(run<GLZWDecode>(packCodes({65, 256, 256, 66})), "AB");
    // After one character the next entry is 258, so 259 doesn't exist yet. In the line below, 258
    // comes right after a clear, with no previous text to extend.
    EXPECT_EQ(errorOf([] { return run<GLZWDecode>(packCodes({256, 65, 259})); }), GError::InvalidData);
    EXPECT_EQ(errorOf([] { return run<GLZWDecode>(packCodes({256, 258})); }), GError::InvalidData);
}

TEST(Predictors, FollowTheirFormats)
{
    const GRowShape threeBytes{3};
    // The first byte of each row is its tag. Tag 1 adds the byte to the left: 1, 1+2=3, 3+3=6. Tag
    // 2 adds the byte above: 1+1=2, 1+3=4, 1+6=7. A row cut short, as in the next line, still
    // gives the bytes it has.
    EXPECT_EQ(run<GPNGDecode>("\1\1\2\3\2\1\1\1"s, threeBytes), "\1\3\6\2\4\7"s);
    EXPECT_EQ(run<GPNGDecode>("\1\1\2\3\2\1"s, threeBytes), "\1\3\6\2"s);
    EXPECT_EQ(errorOf([&] { return run<GPNGDecode>("\5\1\1\1"s, threeBytes); }), GError::BadPNGTag);
    EXPECT_EQ(run<GPNGEncode>("\1\3\6"s, threeBytes, 11), "\1\1\2\3"s);
    // Samples of 16 bits are added as whole big-endian numbers and wrap around: 0xFFFF + 2 = 1.
    // With 4 bits, the halves of 0x81 give 8 and 8+1=9, hence 0x89.
    EXPECT_EQ(run<GTIFFPred2Decode>("\xFF\xFF\0\2"s, GRowShape{2, 1, 16}), "\xFF\xFF\0\1"s);
    EXPECT_EQ(run<GTIFFPred2Decode>("\x81"s, GRowShape{2, 1, 4}), "\x89");
    for (const GRowShape shape : {GRowShape{0}, GRowShape{1, 0}, GRowShape{1, 1 << 30}, GRowShape{1, 1, 64}})
        EXPECT_EQ(errorOf([&] { return run<GPNGDecode>("\0\1"s, shape); }), GError::InvalidData);
    // Such a row would take over 17 billion bytes. The sizes must be computed without overflow,
    // and memory must not be reserved for the whole row when only two bytes come.
    EXPECT_EQ(run<GPNGDecode>("\2ab"s, GRowShape{0x7FFFFFFF, 4, 16}), "ab");
}

TEST(Predictors, GiveBackWhatWasEncoded)
{
    for (const int bits : {1, 2, 4, 8, 16}) {
        for (const int colors : {1, 3, 4}) {
            // Thirteen columns make rows end inside a byte at small depths: 13 one-bit samples
            // take two bytes. The noise also fills the unused bits, and these must come back
            // unchanged.
            const GRowShape shape{13, colors, bits};
            const std::string data = makeNoise(shape.GetRowBytes() * 9, 256);
            // The decoder isn't told the predictor, since each row carries its own tag.
            for (int predictor = 10; predictor <= 15; ++predictor)
                EXPECT_EQ(run<GPNGDecode>(run<GPNGEncode>(data, shape, predictor), shape), data) << bits << ' ' << predictor;
            EXPECT_EQ(run<GTIFFPred2Decode>(run<GTIFFPred2Encode>(data, shape), shape), data) << bits << ' ' << colors;
        }
    }
}

static std::string cipherRC4(std::string bytes, std::string key)
{
    // RC4 encrypts and decrypts by the same operation, so no direction is given.
    return drain(*NewRC4Stream(over(std::move(bytes)), std::move(key)));
}

static std::string encryptAES(std::string bytes, std::string key, std::string vector = {})
{
    return drain(*NewAESStream(over(std::move(bytes)), std::move(key), GCipherDirection::Encrypt, std::move(vector)));
}

static std::string decryptAES(std::string bytes, std::string key)
{
    return drain(*NewAESStream(over(std::move(bytes)), std::move(key), GCipherDirection::Decrypt));
}

TEST(Ciphers, MatchThePublishedExamples)
{
    EXPECT_EQ(cipherRC4("Plaintext", "Key"), "\xBB\xF3\x16\xE8\xD9\x40\xAF\x0A\xD3");
    const std::string key = fromHex("2b7e151628aed2a6abf7158809cf4f3c");
    const std::string vector = fromHex("000102030405060708090a0b0c0d0e0f");
    const std::string block = fromHex("6bc1bee22e409f96e93d7e117393172a");
    // The encrypted data begin with the 16 bytes of the vector, so the first cipher block starts
    // at offset 16.
    EXPECT_EQ(encryptAES(block, key, vector).substr(16, 16), fromHex("7649abac8119b246cee98e9b12e9197d"));

    // The bytes 00 to 0f that served as the vector are also the first half of the longest key. The
    // shorter keys are cut from its front.
    const std::string longestKey = vector + fromHex("101112131415161718191a1b1c1d1e1f");
    const std::string plain = fromHex("00112233445566778899aabbccddeeff");
    const std::pair<std::size_t, std::string> codebook[] = {{16, fromHex("69c4e0d86a7b0430d8cdb78070b4c55a")},
                                                            {24, fromHex("dda97ca4864cdfe06eaf70a0ec0d7191")},
                                                            {32, fromHex("8ea2b7ca516745bfeafc49904b496089")}};
    for (const auto &[keySize, expected] : codebook) {
        const std::string ownKey = longestKey.substr(0, keySize);
        const std::string encrypted = drain(*NewAESCodebookStream(over(plain + plain), ownKey, GCipherDirection::Encrypt));
        // In codebook mode equal blocks encrypt alike, so the expected block appears twice.
        EXPECT_EQ(encrypted.substr(0, 32), expected + expected) << keySize;
        EXPECT_EQ(drain(*NewAESCodebookStream(over(encrypted), ownKey, GCipherDirection::Decrypt)), plain + plain) << keySize;
    }
}

TEST(Ciphers, GiveBackWhatWasEncrypted)
{
    const std::string key(16, 'k');
    for (const std::size_t size : {0, 1, 15, 16, 17, 40, 65'520, 65'536, 150'000}) {
        const std::string data = makeNoise(size, 256);
        const std::string encrypted = encryptAES(data, key);
        // The vector takes 16 bytes, and padding adds 1 to 16 more. So 0 bytes become 32, while 16
        // and 17 both become 48.
        EXPECT_EQ(encrypted.size(), size / 16 * 16 + 32);
        EXPECT_TRUE(decryptAES(encrypted, key) == data) << size;
    }
    // Without a given vector each stream gets a different one. It must survive Rewind, though,
    // because drain compares two readings of the same stream.
    EXPECT_NE(encryptAES("a", key), encryptAES("a", key));
    EXPECT_EQ(decryptAES("", key), "");
    // Data too short to hold the vector decrypt to nothing, without an error.
    EXPECT_EQ(decryptAES("short", key), "");
    const std::string twoBlocks = encryptAES(std::string(20, 'a'), key);
    // The full data are 48 bytes: the vector and two blocks. Of the first 40, the 8 bytes of an
    // incomplete block are dropped.
    EXPECT_EQ(decryptAES(twoBlocks.substr(0, 40), key), std::string(16, 'a'));
    // Here the last block present holds text and no padding. The byte "a" is 97, which can't be a
    // padding length of 1 to 16, so the block is kept whole.
    EXPECT_EQ(decryptAES(twoBlocks.substr(0, 32), key), std::string(16, 'a'));
    EXPECT_EQ(errorOf([&] { return encryptAES("", "key"); }), GError::BadKeyLength);
}
