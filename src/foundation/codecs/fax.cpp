#include "foundation/codecs/fax.h"

#include "foundation/codecs/fax_codes.h"
#include "foundation/errors/exception.h"
#include "foundation/errors/limits.h"
#include "foundation/streams/bits.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

// ---- rows

// The rising positions at which the colour of a row changes. A row begins white.
using Changes = std::vector<int>;

struct GFaxRow
{
    int columns;
    Changes changes;

    int At(std::size_t i) const { return i < changes.size() ? changes[i] : columns; }
    void Turn(int position)
    {
        if (!changes.empty() && changes.back() == position)
            changes.pop_back();
        else if (position < columns)
            changes.push_back(position);
    }
};

namespace {

// ---- code words

struct Word
{
    std::uint16_t code = 0;
    std::uint8_t width = 0;
};

constexpr int kLongestWord = 13;
constexpr int kEndOfLineWidth = 12;

// A run is coded as a multiple of this length, when it is that long, and the rest. The words for the rests come first in the
// tables, then those for the multiples.
constexpr int kRunUnit = 64;
constexpr int kLongestRun = 2560;

constexpr int getMultipleIndex(int multiple)
{
    return kRunUnit - 1 + multiple;
}

std::vector<Word> readWords(std::string_view text)
{
    std::vector<Word> words(1);
    for (const char digit : text) {
        if (digit == ' ') {
            words.emplace_back();
        } else {
            words.back().code = static_cast<std::uint16_t>(words.back().code << 1 | (digit == '1'));
            ++words.back().width;
        }
    }
    return words;
}

// A table of code words, with a lookup table from the next bits of the input to the index of a word.
struct Words
{
    explicit Words(std::string_view text) : words(readWords(text)), places(1 << kLongestWord, -1)
    {
        for (std::size_t place = 0; place < words.size(); ++place) {
            const int free = kLongestWord - words[place].width;
            std::fill_n(places.begin() + (words[place].code << free), 1 << free, static_cast<std::int16_t>(place));
        }
    }
    std::optional<int> Take(GBitReader &in) const
    {
        const int place = places[in.Peek(kLongestWord)];
        if (place < 0 || in.IsAtEnd())
            return std::nullopt;
        in.Skip(words[place].width);
        return place;
    }

    std::vector<Word> words;
    std::vector<std::int16_t> places;
};

const Words &getRunWords(bool black)
{
    static const Words white(std::string(kWhiteRuns) + ' ' + std::string(kLongRuns));
    static const Words blackWords(std::string(kBlackRuns) + ' ' + std::string(kLongRuns));
    return black ? blackWords : white;
}

const Words &getModeWords()
{
    static const Words modes(kModes);
    return modes;
}

// The words for a vertical mode are sorted by its shift, which is 0 in the middle.
constexpr int kLargestShift = 3;
enum Mode { Pass, Horizontal, FirstVertical, Vertical = FirstVertical + kLargestShift };

// Returns the index of the first change in the row above that lies right of `position` and ends the current colour. The search
// starts at the index `place`.
std::size_t findAbove(const GFaxRow &above, int position, bool black, std::size_t place)
{
    place = (place & ~std::size_t(1)) + black;
    while (place >= 2 && above.At(place - 2) > position)
        place -= 2;
    while (above.At(place) <= position && above.At(place) < above.columns)
        place += 2;
    return place;
}

std::size_t getRowBytes(int columns)
{
    static constexpr int widest = 1 << 23;
    if (columns < 1 || columns > widest)
        throw GSimpleException(GError::InvalidData);
    return (static_cast<std::size_t>(columns) + 7) / 8;
}

// Sets the bits of the pixels from one position up to another.
void setBits(std::string &bytes, int from, int to)
{
    for (; from < to && from % 8 != 0; ++from)
        bytes[from / 8] |= static_cast<char>(0x80 >> from % 8);
    for (; from + 8 <= to; from += 8)
        bytes[from / 8] = static_cast<char>(0xFF);
    for (; from < to; ++from)
        bytes[from / 8] |= static_cast<char>(0x80 >> from % 8);
}

std::string toBytes(const GFaxRow &row, bool blackIs1)
{
    std::string bytes(getRowBytes(row.columns), '\0');
    for (std::size_t i = 0; i < row.changes.size(); i += 2)
        setBits(bytes, row.changes[i], row.At(i + 1));
    if (!blackIs1)
        for (char &byte : bytes)
            byte = static_cast<char>(~byte);
    if (row.columns % 8 != 0)
        bytes.back() = static_cast<char>(bytes.back() | 0xFF >> row.columns % 8);
    return bytes;
}

GFaxRow fromBytes(std::string_view bytes, int columns, bool blackIs1)
{
    GFaxRow row{columns, {}};
    bool black = false;
    for (int x = 0; x < columns; ++x) {
        const auto byte = static_cast<unsigned char>(blackIs1 ? bytes[x / 8] : ~bytes[x / 8]);
        if (x % 8 == 0 && x + 8 <= columns && byte == (black ? 0xFF : 0)) {
            x += 7;
            continue;
        }
        if (bool(byte & 0x80 >> x % 8) != black) {
            row.changes.push_back(x);
            black = !black;
        }
    }
    return row;
}

// ---- reading

std::optional<int> takeRun(GBitReader &in, bool black)
{
    constexpr int mostCounted = 1 << 24;
    int run = 0;
    for (;;) {
        const auto place = getRunWords(black).Take(in);
        if (!place)
            return std::nullopt;
        if (*place < kRunUnit)
            return run + *place;
        run = std::min(run + (*place - getMultipleIndex(0)) * kRunUnit, mostCounted);
    }
}

// Both readers return false for a damaged row.
bool readPlainRow(GBitReader &in, GFaxRow &row)
{
    bool black = false;
    for (int position = 0; position < row.columns; black = !black) {
        const auto run = takeRun(in, black);
        if (!run || position + *run > row.columns)
            return false;
        position += *run;
        row.Turn(position);
    }
    return true;
}

bool readRowBelow(GBitReader &in, const GFaxRow &above, GFaxRow &row)
{
    int position = -1;
    bool black = false;
    std::size_t place = 0;
    while (position < row.columns) {
        const auto mode = getModeWords().Take(in);
        if (!mode)
            return false;
        place = findAbove(above, position, black, place);
        if (*mode == Pass) {
            position = above.At(place + 1);
        } else if (*mode == Horizontal) {
            const auto first = takeRun(in, black);
            const auto second = takeRun(in, !black);
            if (!first || !second || std::max(position, 0) + *first + *second > row.columns)
                return false;
            position = std::max(position, 0) + *first;
            row.Turn(position);
            position += *second;
            row.Turn(position);
        } else {
            const int next = above.At(place) + *mode - Vertical;
            if (next < std::max(position, 0) || next > row.columns)
                return false;
            position = next;
            row.Turn(position);
            black = !black;
        }
    }
    return true;
}

// An end of line is eleven zeros or more, and a one.
bool skipEndOfLine(GBitReader &in)
{
    if (in.Peek(kEndOfLineWidth - 1) != 0)
        return false;
    while (!in.IsAtEnd() && in.Peek(1) == 0)
        in.Skip(1);
    const bool found = !in.IsAtEnd();
    in.Skip(1);
    return found;
}

bool findEndOfLine(GBitReader &in)
{
    while (!in.IsAtEnd() && in.Peek(kEndOfLineWidth) != 1)
        in.Skip(1);
    return !in.IsAtEnd();
}

} // namespace

struct GCCITTDecode::Imp
{
    GFaxParams params;
    std::string data;
    GBitReader in{{}};
    GFaxRow above{0, {}};
    int rows = 0;
    bool started = false;
    bool lost = false;
    std::uint64_t repeatedBytes = 0;

    bool BeginRow(bool &below);
    bool ReadRow(GFaxRow &row);
    bool Recover();
};

GCCITTDecode::GCCITTDecode(GSource source, const GFaxParams &params)
    : GFilterStream(std::move(source)), imp_(std::make_unique<Imp>(params))
{
    getRowBytes(params.columns);
}

GCCITTDecode::~GCCITTDecode() = default;

void GCCITTDecode::Restart()
{
    *imp_ = Imp{imp_->params};
}

// Returns false at the end of the block or of the data.
bool GCCITTDecode::Imp::BeginRow(bool &below)
{
    int ends = 0;
    below = params.k < 0;
    // Where rows have ends of lines, the padding may be part of the next one.
    if (params.encodedByteAlign && !params.endOfLine)
        in.AlignToByte();
    while (skipEndOfLine(in)) {
        if (params.k > 0)
            below = in.Read(1) == 0;
        if (++ends == 2)
            return false;
    }
    if (ends == 0 && params.encodedByteAlign)
        in.AlignToByte();
    if (ends == 0 && params.k > 0)
        below = in.Read(1) == 0;
    return !in.IsAtEnd();
}

// Group 3 can resynchronise at the next end of line. Group 4 cannot, and repeats its last row from then on.
bool GCCITTDecode::Imp::Recover()
{
    lost = params.k < 0 || !findEndOfLine(in);
    return params.rows > 0 || !lost;
}

bool GCCITTDecode::Imp::ReadRow(GFaxRow &row)
{
    bool below = false;
    if (lost) {
        // Without this limit, a few damaged bytes could claim an image of any size.
        constexpr std::uint64_t mostRepeatedBytes = 16 << 20;
        repeatedBytes += getRowBytes(params.columns);
        return params.rows > 0 && repeatedBytes <= mostRepeatedBytes;
    }
    if (!BeginRow(below))
        return false;
    if (below ? readRowBelow(in, above, row) : readPlainRow(in, row))
        return true;
    row = above;
    return Recover();
}

bool GCCITTDecode::Produce(std::string &out)
{
    Imp &imp = *imp_;
    if (!imp.started) {
        imp.started = true;
        imp.data = source_->ReadAll(GLimits::Get().imageData);
        imp.in = GBitReader(imp.data);
        imp.above.columns = imp.params.columns;
    }
    if (imp.params.rows > 0 && imp.rows == imp.params.rows)
        return false;
    GFaxRow row{imp.params.columns, {}};
    if (!imp.ReadRow(row))
        return false;
    ++imp.rows;
    out += toBytes(row, imp.params.blackIs1);
    imp.above = std::move(row);
    return true;
}

// ---- writing

namespace {

void writeWord(GBitWriter &out, const Words &words, int place)
{
    out.Write(words.words[place].code, words.words[place].width);
}

void writeRun(GBitWriter &out, bool black, int run)
{
    const Words &words = getRunWords(black);
    for (; run > kLongestRun; run -= kLongestRun)
        writeWord(out, words, getMultipleIndex(kLongestRun / kRunUnit));
    if (run >= kRunUnit)
        writeWord(out, words, getMultipleIndex(run / kRunUnit));
    writeWord(out, words, run % kRunUnit);
}

void writePlainRow(GBitWriter &out, const GFaxRow &row)
{
    int position = 0;
    for (std::size_t i = 0; position < row.columns; ++i) {
        writeRun(out, i % 2 == 1, row.At(i) - position);
        position = row.At(i);
    }
}

void writeRowBelow(GBitWriter &out, const GFaxRow &above, const GFaxRow &row)
{
    int position = -1;
    std::size_t place = 0;
    std::size_t next = 0;
    while (position < row.columns) {
        const bool black = next % 2 == 1;
        place = findAbove(above, position, black, place);
        const int shift = row.At(next) - above.At(place);
        if (above.At(place + 1) < row.At(next)) {
            writeWord(out, getModeWords(), Pass);
            position = above.At(place + 1);
        } else if (std::abs(shift) <= kLargestShift) {
            writeWord(out, getModeWords(), Vertical + shift);
            position = row.At(next++);
        } else {
            writeWord(out, getModeWords(), Horizontal);
            writeRun(out, black, row.At(next) - std::max(position, 0));
            writeRun(out, !black, row.At(next + 1) - row.At(next));
            position = row.At(next + 1);
            next += 2;
        }
    }
}

} // namespace

struct GCCITTEncode::Imp
{
    GFaxParams params;
    GFaxRow above{0, {}};
    // The bytes that are coded and not yet handed out.
    std::string bytes;
    GBitWriter out{bytes};
    int rows = 0;
    bool ended = false;

    void WriteEndOfLine(bool plain);
    void WriteRow(const GFaxRow &row);
    void WriteEnd();
};

GCCITTEncode::GCCITTEncode(GSource source, const GFaxParams &params) : GFilterStream(std::move(source))
{
    getRowBytes(params.columns);
    imp_.reset(new Imp{params});
}

GCCITTEncode::~GCCITTEncode() = default;

void GCCITTEncode::Restart()
{
    imp_.reset(new Imp{imp_->params});
}

void GCCITTEncode::Imp::WriteEndOfLine(bool plain)
{
    out.Write(1, kEndOfLineWidth);
    if (params.k > 0)
        out.Write(plain, 1);
}

// Mixed coding always needs an end of line before a row, because the bit after it tells how the row is coded.
void GCCITTEncode::Imp::WriteRow(const GFaxRow &row)
{
    const bool plain = params.k == 0 || (params.k > 0 && rows % params.k == 0);
    // An end of line is placed so that the row behind it begins on a byte.
    if (params.encodedByteAlign)
        out.AlignToByte(params.endOfLine ? kEndOfLineWidth : 0);
    if (params.k > 0 || params.endOfLine)
        WriteEndOfLine(plain);
    if (plain)
        writePlainRow(out, row);
    else
        writeRowBelow(out, above, row);
    ++rows;
}

void GCCITTEncode::Imp::WriteEnd()
{
    if (params.encodedByteAlign)
        out.AlignToByte();
    const int endsOfLine = params.k < 0 ? 2 : 6;
    for (int i = 0; params.endOfBlock && i < endsOfLine; ++i)
        WriteEndOfLine(true);
    out.AlignToByte();
}

bool GCCITTEncode::Produce(std::string &out)
{
    Imp &imp = *imp_;
    if (imp.ended)
        return false;
    std::string bytes(getRowBytes(imp.params.columns), '\0');
    const bool wanted = imp.params.rows == 0 || imp.rows < imp.params.rows;
    const bool whole = wanted && source_->Read(bytes) == bytes.size();
    if (wanted && !whole && imp.params.rows > 0)
        throw GSimpleException(GError::UnexpectedEnd);
    if (whole) {
        imp.above.columns = imp.params.columns;
        GFaxRow row = fromBytes(bytes, imp.params.columns, imp.params.blackIs1);
        imp.WriteRow(row);
        imp.above = std::move(row);
    } else {
        imp.WriteEnd();
        imp.ended = true;
    }
    out += imp.bytes;
    imp.bytes.clear();
    return !imp.ended;
}
