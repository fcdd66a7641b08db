/*
 * Runs the codecs for fax, JPEG, JPEG 2000 and JBIG2, and the filters that unpack samples, on
 * small pictures in memory. run() passes a text through one filter, over() feeds a decoder that
 * the test holds itself to ask for its header or state, and errorOf() gives the code of a failure.
 * Pictures are mostly encoded, decoded and compared, exactly for the lossless codecs and within a
 * tolerance for JPEG. Several tests patch encoded bytes to get input the encoders would not write,
 * and so depend on the encoders' layout.
 */
#include "foundation/codecs/fax.h"
#include "foundation/codecs/jbig2.h"
#include "foundation/codecs/jpeg.h"
#include "foundation/codecs/jpeg2000.h"
#include "foundation/errors/exception.h"
#include "foundation/filter_testing.h"
#include "foundation/filters/samples.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

// 37 by 9 pixels, a black pixel as 1, unused bits set.
static const std::string kPicture =
    fromHex("ff8fffc7ff fffc000fff 83000247cf ffffffffff 83000247cf f9a6639ff7 fffcc000c7 ee0cee3fe7 803fff0007");

TEST(Fax, ReadsWhatOtherProgramsWrite)
{
    GFaxParams params;
    params.columns = 37;
    params.blackIs1 = true;
    // The same picture in three codings: a negative k is group 4, 0 codes each row by itself, and
    // a positive k mixes in rows coded against the one above.
    const struct
    {
        int k;
        const char *data;
    } cases[] = {
        {-1, "26a21807302c4fa6561f429ca804b11111cac3e8539500964dd91d17cbf0c20f1114909ff30e6cd91e3026108422c6002002"},
        {0, "001351201e050013507d040013559e89d41ba001350d50013559e89d41ba0013537c74fbf138838009a83bfa700026b0f66f0f408e0026aa80e1"
            "80"},
        {4, "00019a8900f028000144fa40019aacf44ea0dd000144444600019aacf44ea0dd000149bb23a2f97e1841c0019a83bfa700014c39b36478c09001"
            "9aaa0386"},
    };
    for (const auto &[k, data] : cases) {
        params.k = k;
        EXPECT_EQ(run<GCCITTDecode>(fromHex(data), params), kPicture) << k;
    }
}

TEST(Fax, GivesBackWhatWasEncoded)
{
    GFaxParams params;
    for (const int columns : {1, 8, 37, 5000}) {
        params.columns = columns;
        // Rows start on a whole byte, so 37 columns take 5 bytes.
        const std::size_t rowBytes = (columns + 7) / 8;
        const std::size_t rows = 20;
        // 4, 12 and 4 rows make up the 20. The blank rows at 5000 columns hold runs beyond 2560,
        // the longest that a single code can express.
        std::string picture = makeNoise(rowBytes * 4, 256) + std::string(rowBytes * 12, '\0') + makeNoise(rowBytes * 4, 3);
        // The decoder sets the unused bits at the end of a row, so the picture needs them set to
        // compare equal. For 37 columns, 37 % 8 is 5 and 0xFF >> 5 sets the last three bits; 8
        // columns leave none over.
        for (std::size_t row = 1; row <= rows; ++row)
            picture[row * rowBytes - 1] |= static_cast<char>(columns % 8 ? 0xFF >> columns % 8 : 0);
        for (const int k : {-1, 0, 1, 4}) {
            // The five low bits of the number switch one option each, which covers all 32
            // combinations.
            for (int options = 0; options < 32; ++options) {
                params.k = k;
                params.blackIs1 = options & 1;
                params.endOfLine = options & 2;
                params.encodedByteAlign = options & 4;
                params.endOfBlock = options & 8;
                // Without an end-of-block mark only the number of rows tells the decoder where to
                // stop, so it is then given in any case.
                params.rows = options & 16 || !params.endOfBlock ? rows : 0;
                EXPECT_TRUE(run<GCCITTDecode>(run<GCCITTEncode>(picture, params), params) == picture)
                    << columns << ' ' << k << ' ' << options;
            }
        }
    }
}

TEST(Fax, PutsAnEndOfLineBeforeEachRowAndAlignsItsEnd)
{
    const GFaxParams params{.k = -1, .endOfLine = true, .encodedByteAlign = true, .columns = 8, .endOfBlock = false};
    // The mark is eleven zeros and a one, with zeros put before it so that it ends on a byte: 00
    // 01. A white row after white is the single bit 1. It shares the next two bytes with three
    // fill bits and the second mark, 80 01, and the last row is filled up to 80.
    EXPECT_EQ(run<GCCITTEncode>("\xFF\xFF", params), fromHex("0001 8001 80"));
}

TEST(Fax, RepeatsTheRowAboveADamagedOne)
{
    GFaxParams params;
    params.columns = 16;
    params.endOfLine = true;
    const std::string picture = "\xF0\x0F\xAA\xAA\xF0\xF0"s;
    std::string data = run<GCCITTEncode>(picture, params);
    // Byte 5 lies in the second of the three rows. The first row is repeated in its place, and the
    // mark before the third lets the decoder find its way again.
    data[5] = static_cast<char>(0xFF);
    const std::string damaged = run<GCCITTDecode>(data, params);
    EXPECT_TRUE(damaged.starts_with("\xF0\x0F\xF0\x0F"));
    EXPECT_TRUE(damaged.ends_with("\xF0\xF0"));
    params.rows = 5;
    params.k = -1;
    // Empty input gives no rows at all, even though five are announced.
    EXPECT_EQ(run<GCCITTDecode>("", params).size(), 0u);
    params.columns = 0x7FFFFFFF;
    // The widest row an int can express must be refused.
    EXPECT_EQ(errorOf([&] { return run<GCCITTDecode>("abc", params); }), GError::InvalidData);
}

// A smooth slope, which JPEG changes little. At 20 by 9 with four colors the highest value is 40 +
// 76 + 24 + 30 = 170; larger pictures wrap around at 256.
static std::string makeRamp(int width, int height, int colors)
{
    std::string pixels;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int color = 0; color < colors; ++color)
                pixels.push_back(static_cast<char>(40 + 4 * x + 3 * y + 10 * color));
    return pixels;
}

static int largestDifference(const std::string &a, const std::string &b)
{
    // Pictures of different size count as 1000 apart, more than two bytes can differ, so they fail
    // any sensible tolerance.
    int largest = a.size() == b.size() ? 0 : 1000;
    // Compared as unsigned values: with a signed char, 0x7F and 0x80 would seem 255 apart and not
    // 1.
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, std::abs(int(static_cast<unsigned char>(a[i])) - static_cast<unsigned char>(b[i])));
    return largest;
}

TEST(JPEG, GivesBackNearlyWhatWasEncoded)
{
    for (const int colors : {1, 3, 4}) {
        for (const int transform : {-1, 0, 1}) {
            const std::string picture = makeRamp(20, 9, colors);
            const std::string data = run<GDCTEncode>(picture, GJPEGParams{20, 9, colors, transform, 95});
            EXPECT_LE(largestDifference(run<GDCTDecode>(data, transform), picture), 12) << colors << ' ' << transform;
            EXPECT_EQ(GDCTDecode(over(data)).GetParams().colors, colors);
            for (const std::size_t missing : {0, 20}) {
                // With the last 20 bytes cut off, the decoder must still deliver a picture of full
                // size, and only IsInputComplete() tells that something was missing.
                GDCTDecode decoder(over(data.substr(0, data.size() - missing)), transform);
                EXPECT_EQ(decoder.ReadAll(1000).size(), picture.size());
                EXPECT_EQ(decoder.IsInputComplete(), missing == 0);
            }
        }
    }
    EXPECT_EQ(errorOf([] { return run<GDCTDecode>("no picture"); }), GError::BadJPEG);
    // The second one fails after many bytes.
    for (const int size : {9, 500})
        EXPECT_EQ(errorOf([&] { return run<GDCTEncode>(makeRamp(size, size - 1, 1), GJPEGParams{size, size, 1}); }),
                  GError::UnexpectedEnd);
    // A JPEG header holds the width in 16 bits, so 65535 is the most it can say.
    EXPECT_EQ(errorOf([] { return run<GDCTEncode>("too wide", GJPEGParams{70000, 1, 1}); }), GError::BadJPEG);
}

TEST(JPEG, TakesComponentsByTheirNames)
{
    const std::string picture = makeRamp(20, 9, 3);
    std::string data = run<GDCTEncode>(picture, GJPEGParams{20, 9, 3, 0, 95});
    // The frame header has ten bytes before its first component and three for each one; the scan
    // header has five and two. A component's name must be the same in both, or the scan would
    // refer to one that does not exist.
    const std::size_t frame = data.find("\xFF\xC0") + 10;
    const std::size_t scan = data.find("\xFF\xDA") + 5;
    for (std::size_t i = 0; i < 3; ++i)
        data[frame + 3 * i] = data[scan + 2 * i] = "RGB"[i];
    // The decoder is told nothing about a color transform here, and the colors must still come out
    // as they went in.
    EXPECT_LE(largestDifference(run<GDCTDecode>(data), picture), 12);
}

TEST(JPEG2000, EveryOptionOfTheEncoderGivesTheSameImage)
{
    const GJPXEncodeOptions cases[] = {
        {.progression = 4, .layerRates = {0.1, 0.4}},
        {.imageLeft = 5, .imageTop = 9, .tilesLeft = 3, .tilesTop = 8},
        {.resolutionLevels = 2, .tileWidth = 16, .tileHeight = 8, .codeBlockWidth = 4, .codeBlockHeight = 16},
        {.precinctWidth = 64, .precinctHeight = 128, .transformsColors = false},
        {.marksPacketStarts = true, .marksPacketHeaderEnds = true},
        {.isLazy = true, .terminatesPasses = true, .hasSegmentationSymbols = true},
        {.isVerticallyCausal = true, .terminatesPredictably = true, .resetsProbabilities = true},
    };
    const std::string picture = makeRamp(30, 17, 3);
    // Each case must give a file unlike those before it, so an option that the encoder ignored
    // would show up as a repeated file. The size also serves as the number of the case in
    // messages.
    std::set<std::string> files;
    for (const GJPXEncodeOptions &options : cases) {
        const std::string data = run<GJPXEncode>(picture, GJPXHeader{30, 17, 3, 8, 16, {}}, options);
        EXPECT_TRUE(run<GJPXDecode>(data) == picture) << files.size();
        EXPECT_TRUE(files.insert(data).second) << files.size();
    }
}

TEST(JPEG2000, GivesBackWhatWasEncoded)
{
    for (const int bits : {8, 12, 16}) {
        for (const auto &[colors, colorSpace] : {std::pair(1, 17), {3, 16}, {4, 12}}) {
            const int width = 30;
            const int height = 17;
            // Above 8 bits a sample takes two bytes, so the ramp is made with twice the colors to
            // get enough of them.
            std::string picture = makeRamp(width, height, bits > 8 ? 2 * colors : colors);
            for (std::size_t i = 0; bits == 12 && i < picture.size(); i += 2)
                picture[i] &= 15;
            const GJPXHeader header{width, height, colors, bits, colorSpace, {}};
            const std::string data = run<GJPXEncode>(picture, header);
            EXPECT_TRUE(run<GJPXDecode>(data) == picture) << bits << ' ' << colors;
            EXPECT_EQ(GJPXDecode(over(data)).GetHeader().colorSpace, header.colorSpace);
        }
    }
    // The profile is no real one: it has to come back as it was given.
    const std::string profiled = run<GJPXEncode>(makeRamp(30, 17, 3), GJPXHeader{30, 17, 3, 8, 0, "a profile"});
    EXPECT_EQ(GJPXDecode(over(profiled)).GetHeader().iccProfile, "a profile");
    const std::string head = fromHex("0000000C 6A502020 0D0A870A 0000001C 66747970 6A703220 00000000 6A703220 6A707862 6A707820"
                                     "0000001E 72726571 01F8F8 0005 000180 000540 000C20 001210 002C08 0000"
                                     "0000002D 6A703268 00000016 69686472 00000011 0000001E 0003 07 07 0000"
                                     "0000000F 636F6C72 010001 00000010 00000000 6A703263 FF4FFF51");
    // Pins the start of the file byte for byte, so a change in what the encoder writes there shows
    // even when the decoder would still accept it.
    EXPECT_TRUE(run<GJPXEncode>(makeRamp(30, 17, 3), GJPXHeader{30, 17, 3, 8, 16, {}}).starts_with(head));
    EXPECT_EQ(errorOf([] { return run<GJPXDecode>("this is no picture"); }), GError::InvalidData);

    GJPXHeader indexed{4, 1, 1, 8, 16, {}};
    indexed.palette = {.columns = 3, .entries = "RedGrnBlu"};
    indexed.mappings = {{0, true, 0}, {0, true, 1}, {0, true, 2}};
    indexed.channels = {{0, 0, 1}, {1, 0, 2}, {2, 0, 3}};
    // The length is given because the text starts with a zero byte. Each pixel picks three bytes
    // of the palette: 0, 2, 1, 0 give Red, Blu, Grn, Red.
    GJPXDecode colored(over(run<GJPXEncode>(std::string("\0\2\1\0", 4), indexed)));
    EXPECT_EQ(colored.ReadAll(100), "RedBluGrnRed");
    EXPECT_EQ(colored.GetHeader().palette, indexed.palette);
    EXPECT_EQ(colored.GetHeader().mappings, indexed.mappings);
    EXPECT_EQ(colored.GetHeader().channels, indexed.channels);

    std::string measured = profiled;
    const std::size_t description = measured.find("jp2h");
    // A box's length stands in the four bytes before its name. The box inserted below takes ten
    // bytes, so the last byte of the length grows by ten; the new box goes right behind the name.
    measured[description - 1] += 10;
    measured.insert(description + 4, fromHex("0000000A 72657320 0102"));
    EXPECT_EQ(GJPXDecode(over(measured)).GetHeader().resolution, "\1\2");

    std::string huge = run<GJPXEncode>(makeRamp(30, 17, 1), GJPXHeader{30, 17, 1, 8});
    const std::string size = fromHex("0000001e 00000011");
    // Replaces the last place where 30 and 17 stand together with 16000 and 16000, far more than
    // the coded data can fill.
    huge.replace(huge.rfind(size), size.size(), fromHex("00003e80 00003e80"));
    EXPECT_EQ(errorOf([&] { return run<GJPXDecode>(huge); }), GError::InvalidData);
}

TEST(JPEG2000, RefusesAPaletteWithTooDeepColors)
{
    GJPXHeader indexed{1, 1, 1, 8, 16, {}};
    indexed.palette = {.columns = 3, .entries = std::string(12, 'a')};
    indexed.mappings = {{0, true, 0}, {0, true, 1}, {0, true, 2}};
    std::string data = run<GJPXEncode>(std::string(1, '\0'), indexed);
    const std::string depths = fromHex("0004 03 07 07 07");
    // Depths are stored less one: 07 means 8 bits and 25, in hexadecimal, means 38. The new bytes
    // are as many as the old, so the lengths of the boxes around them still hold.
    data.replace(data.find(depths), depths.size(), fromHex("0001 03 1F 25 25"));
    EXPECT_EQ(errorOf([&] { return run<GJPXDecode>(data); }), GError::InvalidData);
}

// A page and one region on it, whose pixels are coded like group 4 fax.
static std::string makeJBIG2(const std::string &fax)
{
    const std::string size = fromHex("00000025 00000009");
    const std::string zeros(8, '\0');
    // The region's data begins with 18 bytes: 8 of size, 8 zeros and 2 more. Only the last byte of
    // the length is computed, so the fax data may have at most 237 bytes.
    const std::string length(1, static_cast<char>(18 + fax.size()));
    return fromHex("00000000 30 00 01 00000013") + size + zeros + fromHex("00 0000") + fromHex("00000001 26 00 01 000000") +
           length + size + zeros + fromHex("00 01") + fax;
}

TEST(JBIG2, DecodesAPage)
{
    GFaxParams params;
    params.columns = 37;
    params.blackIs1 = true;
    params.k = -1;
    std::string white = run<GJBIG2Decode>(makeJBIG2(run<GCCITTEncode>(kPicture, params)));
    for (std::size_t i = 0; i < white.size(); ++i)
        white[i] = static_cast<char>(~white[i] | (i % 5 == 4 ? 7 : 0));
    EXPECT_EQ(white, kPicture);
    EXPECT_EQ(errorOf([] { return run<GJBIG2Decode>("no picture"); }), GError::InvalidData);
    // Only a page header, but for 65535 by 65535 pixels, which would need over 500 MB.
    const std::string huge = fromHex("00000000 30 00 01 00000013 0000ffff 0000ffff 0000000000000000 00 0000");
    EXPECT_EQ(errorOf([&] { return run<GJBIG2Decode>(huge); }), GError::InvalidData);
}

TEST(Samples, AreUnpackedAndInterleaved)
{
    // 0xE4 is 11 10 01 00 in bits. The s keeps the zero byte at the end, where a plain literal
    // would stop short.
    EXPECT_EQ(run<GBitExpander>("\xE4", 2), "\3\2\1\0"s);
    // Two rows of three one-bit samples. Each row starts on a new byte, so the last five bits of
    // 0xA0 are skipped.
    EXPECT_EQ(run<GImageBitExpander>("\xA0\x40", 3, 1, 1), "\1\0\1\0\1\0"s);
    EXPECT_EQ(run<GImageBitExpander>("ab", 2, 1, 8), "ab");
    // The two halves 1 to 4 and 5 to 8 take turns with two bytes each, and each pair is swapped:
    // 12, 56, 34, 78 become 21, 65, 43, 87.
    EXPECT_EQ(run<GInterleavedInStream>("\1\2\3\4\5\6\7\x08", 2, 4, 2), "\2\1\6\5\4\3\x08\7");
    // The bits of such a row, 32 times the largest int, do not fit an int and must be refused.
    EXPECT_EQ(errorOf([] { return run<GImageBitExpander>("a", 0x7FFFFFFF, 4, 8); }), GError::InvalidData);
}
