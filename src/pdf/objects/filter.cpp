/*
 * Translates between the filter entries of a stream dictionary and GAFilter values, and builds the
 * streams that decode or encode the data. ReadFilters looks up names and parameters, under full or
 * abbreviated keys, and makes one GAFilter for each known name; each of these can then wrap a
 * source in its decoder. For saving, NewEncodeStream wraps the data and WriteFilters describes the
 * result. These two must agree, above all where LZW and JBIG2 data are written as Flate instead.
 * The image codecs CCITTFax, DCT, JBIG2 and JPX are only described here: their data pass through
 * NewDecodeStream unchanged.
 */
#include "pdf/objects/filter.h"

#include "foundation/filters/ascii85.h"
#include "foundation/filters/flate.h"
#include "foundation/filters/hex.h"
#include "foundation/filters/lzw.h"
#include "foundation/filters/run_length.h"
#include "foundation/text/messages.h"
#include "pdf/objects/containers.h"

#include <algorithm>
#include <climits>

namespace {
// JBIG2 and JPX have no short form, so their rows repeat the full name.
struct FilterName
{
    GAFilterKind kind;
    GNameAtom name;
    GNameAtom abbreviation;
};
} // namespace

// The rows must stand in the order of GAFilterKind, because chooseFilterName uses the kind as an
// index.
static constexpr FilterName filterNames[] = {
    {GAFilterKind::ASCIIHex, kNameASCIIHexDecode, kNameAHx},  {GAFilterKind::ASCII85, kNameASCII85Decode, kNameA85},
    {GAFilterKind::CCITTFax, kNameCCITTFaxDecode, kNameCCF},  {GAFilterKind::DCT, kNameDCTDecode, kNameDCT},
    {GAFilterKind::Flate, kNameFlateDecode, kNameFl},         {GAFilterKind::LZW, kNameLZWDecode, kNameLZW},
    {GAFilterKind::RunLength, kNameRunLengthDecode, kNameRL}, {GAFilterKind::JBIG2, kNameJBIG2Decode, kNameJBIG2Decode},
    {GAFilterKind::JPX, kNameJPXDecode, kNameJPXDecode},
};

// A missing entry, or one of another kind, leaves the value as it is.
static void readInt(const GADict &params, GNameAtom key, int &value)
{
    // Clamping keeps the sign of a number too large for an int: 5000000000 becomes 2147483647
    // instead of wrapping around.
    if (const auto number = params.FindInteger(key))
        value = static_cast<int>(std::clamp<std::int64_t>(*number, INT_MIN, INT_MAX));
}

static void readBool(const GADict &params, GNameAtom key, bool &value)
{
    if (const GAObject flag = params.Get(key); flag.GetType() == GAType::Bool)
        value = flag.AsBool();
}

// `kind` must be set before this call, since it decides which entries are read. Fields without an
// entry keep their defaults.
void GAFilter::ReadParams(const GADict &params)
{
    if (kind == GAFilterKind::Flate || kind == GAFilterKind::LZW) {
        readInt(params, kNamePredictor, predictor);
        readInt(params, kNameEarlyChange, earlyChange);
        // The row shape matters only to a predictor, so `predictor` has to be read first.
        if (predictor > GPredictor::None) {
            readInt(params, kNameColors, row.colors);
            readInt(params, kNameBitsPerComponent, row.bitsPerComponent);
            readInt(params, kNameColumns, row.columns);
        }
    } else if (kind == GAFilterKind::CCITTFax) {
        readInt(params, kNameK, fax.k);
        readBool(params, kNameEndOfLine, fax.endOfLine);
        readBool(params, kNameEncodedByteAlign, fax.encodedByteAlign);
        readInt(params, kNameColumns, fax.columns);
        readInt(params, kNameRows, fax.rows);
        readBool(params, kNameEndOfBlock, fax.endOfBlock);
        readBool(params, kNameBlackIs1, fax.blackIs1);
        readInt(params, kNameDamagedRowsBeforeError, fax.damagedRowsBeforeError);
    } else if (kind == GAFilterKind::DCT) {
        const auto transform = params.FindInteger(kNameColorTransform);
        // -1 stands for "not stated". A missing entry compares unequal to both numbers, and so
        // ends up there like an invalid value such as 5.
        jpeg.colorTransform = transform == 0 || transform == 1 ? static_cast<int>(*transform) : -1;
    } else if (kind == GAFilterKind::JBIG2 && params.HasKey(kNameJBIG2Globals)) {
        // The decoded globals are kept as plain bytes. Writing them back takes a new stream, and
        // so the overload of WriteParams that is given a document.
        jbig2Globals = GBytes(GAStream(params.Get(kNameJBIG2Globals)).GetData());
    }
}

// An entry equal to its standard value is left out, as a reader assumes that value anyway.
// `standard` must therefore be the default of the file format.
static void writeInt(GADict &params, GNameAtom key, int value, int standard)
{
    if (value != standard)
        params.Put(key, value);
}

static void writeBool(GADict &params, GNameAtom key, bool value, bool standard)
{
    if (value != standard)
        params.Put(key, value);
}

// Leaves out the JBIG2 globals, which need a document for their stream. An empty result means that
// the filter needs no parameters.
GADict GAFilter::WriteParams() const
{
    GADict params;
    if (kind == GAFilterKind::LZW)
        writeInt(params, kNameEarlyChange, earlyChange, 1);
    if ((kind == GAFilterKind::Flate || kind == GAFilterKind::LZW) && predictor != GPredictor::None) {
        params.Put(kNamePredictor, predictor);
        writeInt(params, kNameColors, row.colors, 1);
        writeInt(params, kNameBitsPerComponent, row.bitsPerComponent, 8);
        writeInt(params, kNameColumns, row.columns, 1);
    } else if (kind == GAFilterKind::CCITTFax) {
        // The defaults of GFaxParams serve as those of the format, so changing one there changes
        // what is left out here.
        const GFaxParams standard;
        writeInt(params, kNameK, fax.k, standard.k);
        writeBool(params, kNameEndOfLine, fax.endOfLine, standard.endOfLine);
        writeBool(params, kNameEncodedByteAlign, fax.encodedByteAlign, standard.encodedByteAlign);
        writeInt(params, kNameColumns, fax.columns, standard.columns);
        writeInt(params, kNameRows, fax.rows, standard.rows);
        writeBool(params, kNameEndOfBlock, fax.endOfBlock, standard.endOfBlock);
        writeBool(params, kNameBlackIs1, fax.blackIs1, standard.blackIs1);
        writeInt(params, kNameDamagedRowsBeforeError, fax.damagedRowsBeforeError, standard.damagedRowsBeforeError);
    } else if (kind == GAFilterKind::DCT) {
        // With three colours, an unstated transform of -1 equals the standard and is left out.
        // With any other number, -1 is raised to 0 and written, which says outright that the
        // colours are not transformed.
        writeInt(params, kNameColorTransform, jpeg.colors == 3 ? jpeg.colorTransform : std::max(jpeg.colorTransform, 0), -1);
    }
    return params;
}

GADict GAFilter::WriteParams(const GADoc &document) const
{
    GADict params = WriteParams();
    if (kind == GAFilterKind::JBIG2 && jbig2Globals.Size() > 0)
        params.Put(kNameJBIG2Globals, GAStream(document, GADict(), jbig2Globals));
    return params;
}

static GADict describeJPEGEncoder(const GJPEGParams &jpeg)
{
    // The clamp also keeps a quality of 0 out of the division below. Quality 25 gives a factor of
    // 2, 50 gives 1, 75 gives 0.5 and 100 gives 0; both formulas meet at 50.
    const int quality = std::clamp(jpeg.quality, 1, 100);
    return {{kNameColors, jpeg.colors},
            {kNameRows, jpeg.rows},
            {kNameColumns, jpeg.columns},
            {kNameQFactor, quality < 50 ? 50.0 / quality : 2 - quality / 50.0}};
}

// Keeps a colour space that is one of these four, and otherwise goes by the number of components.
// One or two components, or more than four, count as gray.
static int chooseJPXColorSpace(const GJPXHeader &jpx)
{
    using namespace GJPXColorSpace;
    if (jpx.colorSpace == CMYK || jpx.colorSpace == Lab || jpx.colorSpace == SRGB || jpx.colorSpace == Gray)
        return jpx.colorSpace;
    if (jpx.components == 4)
        return CMYK;
    return jpx.components == 3 ? SRGB : Gray;
}

static GADict describeJPXEncoder(const GJPXHeader &jpx, const GJPXEncodeOptions &options)
{
    // A lossy quality is the rate times 30, but at least 1: a rate of 0.5 gives 15, and 0.01 would
    // give 0 and becomes 1.
    return {{kNameColorTransform, false},
            {kNameEncodeLosslessly, options.lossless},
            {kNameQuality, options.lossless ? 100 : std::max(static_cast<int>(options.rate * 30), 1)},
            {kNameResProgressionSize, options.resolutionLevels - 1},
            {kNameWidth, jpx.width},
            {kNameHeight, jpx.height},
            {kNameColors, jpx.components},
            {kNameBitsPerComponent, jpx.bitsPerComponent},
            {kNameTileHeight, options.tileHeight},
            {kNameTileWidth, options.tileWidth},
            {kNameColorSpace, GAArray::Of({GADict{{kNameMethod, chooseJPXColorSpace(jpx)}}})}};
}

// For DCT and JPX this describes the settings of the encoder, not what a decoder needs. The other
// filters have the same parameters for both.
GADict GAFilter::WriteEncodeParams() const
{
    if (kind == GAFilterKind::DCT)
        return describeJPEGEncoder(jpeg);
    return kind == GAFilterKind::JPX ? describeJPXEncoder(jpx, jpxOptions) : WriteParams();
}

std::string_view GAFilter::GetDisplayName() const
{
    // The messages must follow the order of GAFilterKind, starting with the kind of value 0.
    constexpr int firstFilterMessage = 1000501;
    return GetMessage(firstFilterMessage + static_cast<int>(kind));
}

// The PNG decoder is not told which predictor was used, because each PNG row begins with a byte
// that names its own. An unknown number throws, since the rows could not be restored.
static GSource undoPredictor(GSource source, int predictor, const GRowShape &row)
{
    if (predictor == GPredictor::None)
        return source;
    if (predictor == GPredictor::TIFF)
        return std::make_unique<GTIFFPred2Decode>(std::move(source), row);
    if (predictor >= GPredictor::FirstPNG && predictor <= GPredictor::BestPNG)
        return std::make_unique<GPNGDecode>(std::move(source), row);
    throw GSimpleException(GError::InvalidData);
}

// Takes over the source and returns a stream that owns it. The predictor wraps the decompressor,
// as it can only be undone on decompressed rows.
GSource GAFilter::NewDecodeStream(GSource source) const
{
    switch (kind) {
    case GAFilterKind::ASCIIHex:
        return std::make_unique<GHexDecode>(std::move(source));
    case GAFilterKind::ASCII85:
        return std::make_unique<GASCII85Decode>(std::move(source));
    case GAFilterKind::RunLength:
        return std::make_unique<GRunLengthDecode>(std::move(source));
    case GAFilterKind::Flate:
        return undoPredictor(std::make_unique<GFlateDecode>(std::move(source)), predictor, row);
    case GAFilterKind::LZW:
        return undoPredictor(std::make_unique<GLZWDecode>(std::move(source), earlyChange), predictor, row);
    default:
        // Image data come out still encoded, so the caller must pass them to a codec of its own.
        return source;
    }
}

// Unlike the decoder, the PNG encoder needs the number, which says how rows are to be predicted.
static GSource applyPredictor(GSource source, int predictor, const GRowShape &row)
{
    if (predictor == GPredictor::None)
        return source;
    if (predictor == GPredictor::TIFF)
        return std::make_unique<GTIFFPred2Encode>(std::move(source), row);
    if (predictor >= GPredictor::FirstPNG && predictor <= GPredictor::BestPNG)
        return std::make_unique<GPNGEncode>(std::move(source), row, predictor);
    throw GSimpleException(GError::InvalidData);
}

GSource GAFilter::NewEncodeStream(GSource source) const
{
    switch (kind) {
    case GAFilterKind::ASCIIHex:
        return std::make_unique<GHexEncode>(std::move(source));
    case GAFilterKind::ASCII85:
        return std::make_unique<GASCII85Encode>(std::move(source));
    case GAFilterKind::RunLength:
        return std::make_unique<GRunLengthEncode>(std::move(source));
    case GAFilterKind::Flate:
        // The predictor is nested inside here, the reverse of decoding: rows are predicted first
        // and then compressed.
        return std::make_unique<GFlateEncode>(applyPredictor(std::move(source), predictor, row));
    case GAFilterKind::LZW:
    case GAFilterKind::JBIG2:
        // Both kinds are written as Flate, without a predictor even if the filter names one.
        // getWrittenFilter must describe exactly this.
        return std::make_unique<GFlateEncode>(std::move(source));
    default:
        return source;
    }
}

// The full key wins when both are present. A null value counts as missing.
static GAObject either(const GADict &dict, GNameAtom key, GNameAtom abbreviation)
{
    const GAObject value = dict.Get(key);
    return value.IsNull() ? dict.Get(abbreviation) : value;
}

// Returns -1 for a colour space that does not tell its number of components by itself.
static int countComponents(const GAObject &space)
{
    constexpr std::pair<GNameAtom, int> counts[] = {{kNameDeviceGray, 1}, {kNameG, 1},          {kNameCalGray, 1},
                                                    {kNameDeviceRGB, 3},  {kNameRGB, 3},        {kNameCalRGB, 3},
                                                    {kNameLab, 3},        {kNameDeviceCMYK, 4}, {kNameCMYK, 4}};
    // A colour space is a bare name or an array that starts with its family, as in [/CalRGB ...].
    const GAObject family = space.IsArray() ? GAArray(space).Get(0) : space;
    int count = -1;
    for (const auto &[name, components] : counts)
        if (family == name)
            count = components;
    // The count of an ICC profile stands in its stream dictionary under N. Without that entry the
    // count stays -1.
    if (family == kNameICCBased && space.IsArray() && GAArray(space).Get(1).GetType() == GAType::Stream)
        readInt(GAArray(space).GetDict(1), kNameN, count);
    return count;
}

// The data can be decoded without the colour space, so an unreadable one is no failure.
static int countImageComponents(const GADict &image)
{
    try {
        return countComponents(either(image, kNameColorSpace, kNameCS));
    } catch (const GAException &) {
        return -1;
    }
}

static void readImageShape(GAFilter &filter, const GADict &dict)
{
    // The abbreviation is read first, so that the full key overrides it when both are there. A
    // size that is missing altogether keeps its default.
    readInt(dict, kNameW, filter.jpx.width);
    readInt(dict, kNameWidth, filter.jpx.width);
    readInt(dict, kNameH, filter.jpx.height);
    readInt(dict, kNameHeight, filter.jpx.height);
    readInt(dict, kNameBitsPerComponent, filter.jpx.bitsPerComponent);
    filter.jpeg.colors = countImageComponents(dict);
    filter.jpeg.columns = filter.jpx.width;
    filter.jpeg.rows = filter.jpx.height;
}

// "Identity", also when no cipher is named, leaves the data as they are. Readable metadata of encrypted files have it.
static bool namesCipher(const GAObject &cryptParams)
{
    const GAObject cipher = cryptParams.IsDict() ? GADict(cryptParams).Get(kNameName) : GAObject();
    return !cipher.IsNull() && !(cipher == kNameIdentity);
}

// Returns null for an unknown filter.
static const FilterName *findFilter(const GAObject &name)
{
    const auto known = std::ranges::find_if(
        filterNames, [&name](const FilterName &entry) { return name == entry.name || name == entry.abbreviation; });
    return known == std::end(filterNames) ? nullptr : known;
}

static void appendFilter(std::vector<GAFilter> &filters, const GAObject &name, const GAObject &params, const GADict &dict)
{
    // Data under a named cipher cannot be decoded here, so reading stops with an error. With
    // "Identity" the entry falls through to the lookup below, which does not know Crypt and skips
    // it: [/Crypt /FlateDecode] yields just the Flate filter.
    if (name == kNameCrypt && namesCipher(params))
        throw GAExLowLevel(GError::UnknownSecurityHandler);
    const FilterName *const known = findFilter(name);
    // Unknown names are dropped without an error. A caller that must not mistake the result for a
    // complete list has to ask HasOnlyKnownFilters.
    if (!known)
        return;
    // Bounds the chain of decoders that a file can demand. Skipped names do not count.
    if (filters.size() >= static_cast<std::size_t>(GLimits::Get().filters))
        throw GSimpleException(GError::InvalidData);
    GAFilter &filter = filters.emplace_back();
    filter.kind = known->kind;
    // DCT and JPX take their size and colours from the image dictionary itself, not from the
    // parameters.
    if (filter.kind == GAFilterKind::DCT || filter.kind == GAFilterKind::JPX)
        readImageShape(filter, dict);
    if (params.IsDict())
        filter.ReadParams(GADict(params));
}

// "F" may also abbreviate "Filter".
bool HasExternalData(const GADict &dict)
{
    // The type tells the two meanings apart: a file specification is a string or a dictionary,
    // while filters are given as a name or an array of names.
    const GAType place = dict.Get(kNameF).GetType();
    return place == GAType::String || place == GAType::Dict;
}

static GAObject getFilterNames(const GADict &dict)
{
    return HasExternalData(dict) ? dict.Get(kNameFFilter) : either(dict, kNameFilter, kNameF);
}

// Returns the filters in the order in which they are undone. Without a filter entry the list is
// empty.
std::vector<GAFilter> ReadFilters(const GADict &dict)
{
    const GAObject names = getFilterNames(dict);
    const GAObject params = HasExternalData(dict) ? dict.Get(kNameFDecodeParms) : either(dict, kNameDecodeParms, kNameDP);
    std::vector<GAFilter> filters;
    if (names.IsArray()) {
        const GAArray all(names);
        for (int i = 0; i < all.GetCount(); ++i)
            appendFilter(filters, all.Get(i), params.IsArray() ? GAArray(params).Get(i) : GAObject(), dict);
    } else {
        // A single name may still come with an array of parameters, of which the first is taken.
        appendFilter(filters, names, params.IsArray() ? GAArray(params).Get(0) : params, dict);
    }
    return filters;
}

// No filter at all counts as known. Crypt is not in the table, so it gives false even with
// "Identity".
bool HasOnlyKnownFilters(const GADict &dict)
{
    const GAObject names = getFilterNames(dict);
    return names.IsArray() ? std::ranges::all_of(GetElements(names), findFilter) : names.IsNull() || findFilter(names);
}

// Returns the filter that undoes this one's encoder.
static GAFilter getWrittenFilter(const GAFilter &filter)
{
    // A default GAFilter must therefore stay Flate without a predictor, to match what
    // NewEncodeStream produces for these two kinds.
    return filter.kind == GAFilterKind::LZW || filter.kind == GAFilterKind::JBIG2 ? GAFilter() : filter;
}

// Keeps the short form where the old entry used it for the same filter, and takes the full name
// otherwise.
static GNameAtom chooseFilterName(const GAFilter &filter, const GAObject &oldName)
{
    const FilterName &row = filterNames[static_cast<int>(filter.kind)];
    return oldName == row.abbreviation ? row.abbreviation : row.name;
}

// Expects the filters in the order in which they were applied, and writes them in reverse, as a
// reader undoes the last one first. Flate followed by ASCII85 becomes [/ASCII85Decode
// /FlateDecode]. A list from ReadFilters is already in reading order and would come out turned
// around.
void WriteFilters(GADict dict, std::span<const GAFilter> filters)
{
    const bool isExternal = HasExternalData(dict);
    GNameAtom namesKey = kNameFFilter;
    if (!isExternal) {
        // The short key stays in use only if it stands alone. The other one is removed, so that
        // two filter entries cannot contradict each other.
        namesKey = dict.HasKey(kNameF) && !dict.HasKey(kNameFilter) ? kNameF : kNameFilter;
        dict.Remove(namesKey == kNameF ? kNameFilter : kNameF);
        // The parameters go under the full key below, and an old DP must not linger beside it.
        dict.Remove(kNameDP);
    }
    const GAObject old = dict.Get(namesKey);
    GAArray names;
    GAArray params;
    bool hasParams = false;
    for (auto filter = filters.rbegin(); filter != filters.rend(); ++filter) {
        const GAFilter written = getWrittenFilter(*filter);
        // The count is taken before the append, so it is the position of the name being written.
        names.Append(chooseFilterName(written, old.IsArray() ? GAArray(old).Get(names.GetCount()) : old));
        // The overload without a document is enough: JBIG2, the one filter that would need it, has
        // been replaced by Flate.
        const GADict own = written.WriteParams();
        hasParams |= own.GetCount() > 0;
        // A null holds the place of a filter without parameters, so that both arrays stay aligned.
        params.Append(own.GetCount() > 0 ? GAObject(own) : GAObject());
    }
    const auto unwrapSingle = [](GAArray list) -> GAObject {
        if (list.GetCount() > 1)
            return list;
        const GAObject single = list.Get(0);
        // The list lets go of the value before it goes into the dictionary, so the two do not both
        // hold it.
        list.RemoveAll();
        return single;
    };
    dict.Put(namesKey, unwrapSingle(names));
    const GNameAtom paramsKey = isExternal ? kNameFDecodeParms : kNameDecodeParms;
    // When no filter has parameters, a single null replaces the array of nulls; in PDF a null
    // entry means the same as a missing one.
    dict.Put(paramsKey, hasParams ? unwrapSingle(params) : GAObject());
}
