/*
 * Rebuilds the cross-reference of a PDF file from the objects themselves. The constructor makes
 * one forward pass over the text, going from one "obj" or "trailer" to the next, and collects
 * offsets, object streams, trailer dictionaries and signs of damage. BuildXRef turns these into
 * entries in file order, and can be called again with a security handler without another scan.
 * Parse errors met in the scan are counted and noted, not passed on. BuildXRef throws when the
 * collected signs show that the data are encrypted, altered or cut in a way that would make its
 * result misleading.
 */
#include "pdf/objects/repair.h"

#include "pdf/objects/filter.h"
#include "pdf/objects/node.h"
#include "pdf/objects/object_stream.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/security.h"

#include <algorithm>
#include <charconv>

static bool isDigit(char character)
{
    return character >= '0' && character <= '9';
}

// "12 0 obj" read backwards from its "obj": where the number starts.
static std::optional<std::uint64_t> findHeaderStart(std::string_view text, std::uint64_t obj)
{
    // These limits bound the steps taken back from one "obj", however long a run of spaces or
    // digits is.
    constexpr int longestSpace = 32;
    constexpr std::uint64_t mostDigits = 10;
    std::uint64_t at = obj;
    for (int part = 0; part < 2; ++part) {
        int spaces = 0;
        for (; at > 0 && ClassOf(text[at - 1]) == GACharClass::Space && spaces < longestSpace; --at)
            ++spaces;
        const std::uint64_t end = at;
        while (at > 0 && end - at < mostDigits && isDigit(text[at - 1]))
            --at;
        // The generation may touch "obj", as in "12 0obj", but white space must part the two
        // numbers. Otherwise a run of eleven digits would be split into ten and one and pass for
        // both. The "obj" of "endobj" drops out here too, as no digit stands before it.
        if (at == end || (part == 1 && spaces == 0))
            return std::nullopt;
    }
    // Digits behind "." or "/" are the tail of a real number or a name, as in "1.12 0 obj".
    return at > 0 && (text[at - 1] == '.' || text[at - 1] == '/') ? std::nullopt : std::optional(at);
}

namespace {
// The places of one word, in order.
class WordFinder
{
public:
    WordFinder(std::string_view text, std::string_view word) : text_(text), word_(word), next_(text.find(word)) {}
    std::size_t From(std::size_t position)
    {
        // The last hit is kept until the position has passed it, so positions must not go
        // backwards between calls. When no hit is left, npos is larger than any position and the
        // text is not searched again.
        if (next_ < position)
            next_ = text_.find(word_, position);
        return next_;
    }

private:
    std::string_view text_;
    std::string_view word_;
    std::size_t next_;
};
} // namespace

// "startxref" belongs to the section before.
static std::size_t findTable(std::string_view text, WordFinder &tables, std::size_t position)
{
    std::size_t table = tables.From(position);
    while (table != text.npos && text.substr(0, table).ends_with("start"))
        table = tables.From(table + 1);
    return table;
}

GAFileScanner::GAFileScanner(const GBytes &file, std::uint64_t headerOffset)
    : file_(file), text_(file.View()), headerOffset_(headerOffset), measurer_(text_), lengthSearch_(4 * text_.size())
{
    constexpr std::string_view objectWord = "obj";
    constexpr std::string_view trailerWord = "trailer";
    WordFinder objects(text_, objectWord);
    WordFinder trailers(text_, trailerWord);
    WordFinder tables(text_, "xref");
    // A file with more failures than this is not worth repairing.
    constexpr int mostFailures = 20000;
    // Each round moves at least behind the word it found, so the loop ends. As npos is the largest
    // value, a word that is missing loses the comparison of the two places without a check of its
    // own.
    for (std::uint64_t position = 0; failures_ < mostFailures;) {
        const std::size_t object = objects.From(position);
        const std::size_t trailer = trailers.From(position);
        if (object == text_.npos && trailer == text_.npos)
            return;
        if (trailer < object) {
            if (const std::size_t table = findTable(text_, tables, position); table < trailer)
                sections_.push_back(table);
            position = trailer + trailerWord.size();
            TakeTrailer(trailer, position);
            continue;
        }
        // If the header is rejected or the object cannot be parsed, the scan goes on right behind
        // "obj", so a broken object does not hide the next one.
        position = object + objectWord.size();
        if (const auto start = findHeaderStart(text_, object))
            if (const auto id = GAParser(text_, *start).TakeHeader(); id && id->number <= GLimits::Get().objectNumber)
                TakeObject(*start, *id, position);
    }
}

// The window shrinks with every failure, so that a hostile file cannot make the scan quadratic.
std::string_view GAFileScanner::NextWindow(std::uint64_t position) const
{
    constexpr std::uint64_t largest = 16u << 20;
    constexpr std::uint64_t smallest = 512;
    // The text is cut only at its end, so the parser's positions remain offsets into text_. The
    // window reaches 16 MiB ahead at first, 8 MiB after one failure and 4 MiB after three.
    return text_.substr(0, position + std::max(smallest, largest / (1 + failures_)));
}

void GAFileScanner::TakeObject(std::uint64_t offset, GAObjectID id, std::uint64_t &position)
{
    GAParser parser(NextWindow(position), position);
    // An unreadable definition counts too. Otherwise an older state of the object would be taken for the current one.
    objects_.push_back({id, offset});
    try {
        const GAObject object = parser.TakeKeyword("endobj") ? GAObject() : parser.ParseObject();
        position = parser.GetPosition();
        if (!object.IsDict())
            return;
        const GADict dict(object);
        if (parser.TakeStreamStart()) {
            const std::uint64_t start = position = parser.GetPosition();
            const bool isPacked = dict.Get(kNameType) == kNameObjStm;
            // A length given by reference cannot be looked up while there is no cross-reference,
            // so its object is searched for in the text behind the stream.
            const auto lengthID = dict.GetReference(kNameLength);
            const auto length = lengthID ? std::nullopt : dict.FindInteger(kNameLength);
            auto exact = length ? measurer_.FindExactEnd(start, *length) : std::nullopt;
            if (lengthID)
                exact = FindEndByLaterLength(start, *lengthID);
            // Only a confirmed end lets the scan jump over the data. Otherwise it goes on at their
            // first byte, and what looks like an object inside them is taken for one. The flag is
            // also set when Length is missing or no fitting length object follows.
            if (exact)
                position = *exact;
            else
                hasWrongLength_ = true;
            NoteCompression(dict, start);
            if (exact && dict.Get(kNameType) == kNameXRef)
                sections_.push_back(offset);
            // The stream itself is in objects_ already, so `after` counts it too. For the third
            // object it is 3, and the contents are entered just before objects_[3].
            if (isPacked)
                packed_.push_back({objects_.size(), id, dict, start, exact ? *exact : measurer_.FindEnd(start, std::nullopt)});
        }
        TakeDict(dict, id);
    } catch (const GException &) {
        ++failures_;
        unreadable_.insert(id);
        notes_.push_back({static_cast<int>(GError::InvalidObjectFound),
                          {},
                          {std::to_string(id.number), std::to_string(id.generation), std::to_string(headerOffset_ + offset)}});
    }
}

// Compressed data begin with two bytes that encrypted ones hardly ever have.
void GAFileScanner::NoteCompression(const GADict &dict, std::uint64_t start)
{
    GAObject filter = dict.GetReference(kNameFilter) ? GAObject() : dict.Get(kNameFilter);
    // The first filter of an array is the one that decodes the raw bytes, so it alone tells how
    // they should begin.
    if (filter.IsArray() && !GAArray(filter).GetReference(0))
        filter = GAArray(filter).Get(0);
    if (!(filter == kNameFlateDecode) || start + 2 > text_.size())
        return;
    constexpr int deflate = 8;
    const int first = static_cast<unsigned char>(text_[start]);
    const int second = static_cast<unsigned char>(text_[start + 1]);
    // A zlib header has 8 in the low half of its first byte, and its two bytes, high one first,
    // make a multiple of 31. For 0x78 0x9C that is 30876, or 996 times 31.
    const bool isCompressed = first % 16 == deflate && (first * 256 + second) % 31 == 0;
    ++(isCompressed ? compressed_ : disguised_);
}

// The data may hold a whole PDF file with objects of the same numbers, so only a length that fits counts.
std::optional<std::uint64_t> GAFileScanner::FindEndByLaterLength(std::uint64_t start, GAObjectID length)
{
    const std::string header = std::to_string(length.number) + " " + std::to_string(length.generation) + " obj";
    for (std::uint64_t from = start; from < text_.size();) {
        // The bytes passed over are charged to lengthSearch_, which all streams share. Once it is
        // spent, the view is empty and every further search gives nothing.
        const std::string_view searched = text_.substr(from, lengthSearch_);
        const std::size_t found = searched.find(header);
        lengthSearch_ -= std::min(found, searched.size());
        if (found == searched.npos)
            return std::nullopt;
        from += found + header.size();
        const std::string_view rest = text_.substr(std::min(text_.find_first_not_of("\t\r\n ", from), text_.size()));
        std::int64_t value = -1;
        std::from_chars(rest.data(), rest.data() + rest.size(), value);
        // A length that does not fit sends the search on to the next match. So does one that would
        // make the data reach past the header just found, since the length object has to follow
        // the data.
        if (const auto end = measurer_.FindExactEnd(start, value); end && *end < from)
            return end;
    }
    return std::nullopt;
}

void GAFileScanner::TakeTrailer(std::uint64_t offset, std::uint64_t &position)
{
    GAParser parser(NextWindow(position), position);
    try {
        if (const GAObject object = parser.ParseObject(); object.IsDict()) {
            position = parser.GetPosition();
            // The empty ID has the number 0, by which TakeDict knows a trailer.
            TakeDict(GADict(object), {});
        }
    } catch (const GException &) {
        ++failures_;
        notes_.push_back({static_cast<int>(GError::InvalidTrailerFound), {}, {std::to_string(headerOffset_ + offset)}});
    }
}

void GAFileScanner::TakeDict(const GADict &dict, GAObjectID id)
{
    const std::optional<GAObjectID> root = dict.GetReference(kNameRoot);
    const GAObject type = dict.GetReference(kNameType) ? GAObject() : dict.Get(kNameType);
    // Each match replaces the one before, so the last in the file wins. The dictionary of a
    // cross-reference stream serves as a trailer only if it names a Root by reference.
    if (root && (id.number == 0 || type == kNameXRef))
        trailer_ = dict;
    else if (id.number == 0)
        rootlessTrailer_ = dict;
    if (type == kNameCatalog)
        catalog_ = id;
    // This guess from four keys matters only while there is no trailer_, whose own Encrypt entry
    // goes first.
    if (dict.HasKey(kNameO) && dict.HasKey(kNameU) && dict.HasKey(kNameP) && dict.HasKey(kNameV))
        encrypt_ = id;
}

// The file ends with objects, so its end is missing.
bool GAFileScanner::IsCut() const
{
    const std::size_t end = text_.rfind("%%EOF");
    // With the last object at 9000 and the last mark at 8000, the file is cut.
    return !objects_.empty() && (end == text_.npos || end < objects_.back().offset);
}

// New states of some objects follow the last complete state of the file, but no cross-reference does. More of them may be
// missing.
bool GAFileScanner::IsUpdateDamaged(const GAXRef &xref) const
{
    constexpr std::string_view mark = "%%EOF";
    std::size_t end = text_.rfind(mark);
    const bool isCut = IsCut();
    // In a whole file the last mark closes the newest state, so the one before it is wanted. With
    // marks at 5000 and 9000 and the last object at 8000, `end` becomes 5000. If the mark at 9000
    // is missing, the file is cut and 5000 is already the last mark.
    if (!isCut && end != text_.npos)
        end = end > 0 ? text_.rfind(mark, end - 1) : text_.npos;
    if (objects_.empty() || end == text_.npos)
        return false;
    const std::string_view last = text_.substr(isCut ? objects_.back().offset : end);
    WordFinder tables(last, "xref");
    const std::size_t table = isCut ? tables.From(0) : findTable(last, tables, 0);
    if (table != last.npos || last.find("XRef") != last.npos)
        return false;
    // The binary search relies on objects_ being in file order, which the forward scan ensures.
    // Entries must all have been added to `xref` before this call.
    return std::any_of(std::ranges::upper_bound(objects_, end, {}, &Found::offset), objects_.end(), [&](const Found &object) {
        const GAXRefEntry *entry = xref.Find({object.id.number, xref.GetGeneration(object.id.number)});
        return entry && entry->states > 1;
    });
}

// Programs that transfer a file as text put a carriage return before each line feed, also within compressed data. Those data hold
// both characters by chance, so a file with many of them has line feeds that stand alone. And the data have become longer.
bool GAFileScanner::WasTransferredAsText() const
{
    if (!hasWrongLength_)
        return false;
    // About half of all byte values are negative as signed characters, so 2048 of them suggest
    // some 4096 bytes of compressed data. Chance alone would put about 16 line feeds there, hardly
    // each behind a carriage return.
    constexpr int fewestBinary = 2048;
    constexpr int fewestReturns = 8;
    int binary = 0;
    int loneReturns = 0;
    char last = 0;
    for (const char character : text_) {
        if (character == '\n' && last != '\r')
            return false;
        if (last == '\r' && character != '\n')
            ++loneReturns;
        if (static_cast<signed char>(character) < 0)
            ++binary;
        last = character;
    }
    return binary >= fewestBinary && loneReturns >= fewestReturns;
}

bool GAFileScanner::IsReadableWith(const GAStandardSecurityHandler *security) const
{
    return security || !(trailer_ ? trailer_->HasKey(kNameEncrypt) : encrypt_.has_value());
}

// The check for lost encryption must come first, because without a trailer and encrypt_ the file
// also passes for readable and would be reported as damaged. It needs just one disguised stream
// against none, while the second check needs two. The test for a transfer as text applies with a
// security handler as well.
void GAFileScanner::RefuseDisguisedData(const GAStandardSecurityHandler *security) const
{
    // The end of an encrypted file often holds all that tells of the encryption. Without it, its pages would be taken for plain
    // ones.
    if (!security && !trailer_ && !encrypt_ && disguised_ > compressed_)
        throw GAExLowLevel(GError::BadEncryptDictionary);
    // Where nothing is encrypted, a program has taken the bytes for text and changed them, into UTF-8 for example. A single
    // damaged stream tells nothing of the others.
    if ((!security && IsReadableWith(security) && disguised_ > compressed_ + 1) || WasTransferredAsText())
        throw GSimpleException(GError::BadCompressedData);
}

GADict GAFileScanner::MakeTrailer(const std::optional<GAObjectID> &catalog) const
{
    if (trailer_)
        return *trailer_;
    GADict trailer = rootlessTrailer_;
    // The caller's catalog is used instead of catalog_, because it may have come out of an object
    // stream.
    if (catalog)
        GANode::Of<GADictNode>(trailer).Set(kNameRoot, GANode::Reference(*catalog));
    if (encrypt_)
        GANode::Of<GADictNode>(trailer).Set(kNameEncrypt, GANode::Reference(*encrypt_));
    return trailer;
}

GAXRef GAFileScanner::BuildXRef(const GAStandardSecurityHandler *security)
{
    RefuseDisguisedData(security);
    const bool isReadable = IsReadableWith(security);
    hasLostObjects_ = IsCut();
    GAXRef xref;
    GADecodeBudget budget(text_.size());
    // Works on a copy, so that a catalog found in an object stream does not carry over to another
    // call.
    std::optional<GAObjectID> catalog = catalog_;
    auto packed = packed_.begin();
    // Merges the object streams into the plain objects in file order, because a later definition
    // replaces an earlier one. Without a needed security handler they are left out altogether.
    const auto enterPackedBefore = [&](std::size_t object) {
        for (; isReadable && packed != packed_.end() && packed->after <= object; ++packed)
            EnterPacked(xref, *packed, security, budget, catalog);
    };
    for (std::size_t i = 0; i < objects_.size(); ++i) {
        enterPackedBefore(i);
        const auto &[id, offset] = objects_[i];
        xref.Add(id.number, {.kind = GAXRefEntry::InUse, .generation = id.generation, .offset = offset}, true);
    }
    // Enters the object streams that no plain object follows.
    enterPackedBefore(objects_.size());
    if (IsUpdateDamaged(xref))
        throw GSimpleException(GError::UnexpectedEnd);
    xref.SetTrailer(MakeTrailer(catalog));
    return xref;
}

static bool isCatalog(const GAObject &object)
{
    return object.IsDict() && !GADict(object).GetReference(kNameType) && GADict(object).Get(kNameType) == kNameCatalog;
}

void GAFileScanner::EnterPacked(GAXRef &xref, const PackedObjects &packed, const GAStandardSecurityHandler *security,
                                GADecodeBudget &budget, std::optional<GAObjectID> &catalog)
{
    try {
        GSource source = NewMemoryInStream(file_.Part(packed.start, packed.end - packed.start));
        // Decryption comes before the filters, as the data were compressed first and encrypted
        // afterwards.
        if (security)
            source = security->NewDecryptStream(std::move(source), packed.id);
        for (const GAFilter &filter : ReadFilters(packed.dict))
            source = filter.NewDecodeStream(std::move(source));
        GAObjectStream stream(packed.dict, budget.ReadAll(*source));
        for (std::uint32_t index = 0; const GAObjectStream::Place &place : stream.GetPlaces()) {
            // For a compressed entry `offset` holds the number of the object stream, not a place
            // in the file, and `index` is the position among its objects.
            xref.Add(place.number, {.kind = GAXRefEntry::Compressed, .index = index++, .offset = packed.id.number}, true);
            // Objects are parsed here only when no trailer names a Root, since the catalog is not
            // needed otherwise.
            if (!trailer_ && isCatalog(stream.Parse(place)))
                catalog = GAObjectID{place.number, 0};
        }
    } catch (const GException &) {
        // Entries added before the failure stay in `xref`, and the other streams are still read.
        hasLostObjects_ = true;
    }
}
