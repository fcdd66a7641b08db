/*
 * Turns a binary token, whose first byte the caller has already taken, into an object.
 * BinaryTokenReader chooses by that byte and reads numbers, strings, names and number arrays
 * straight from the source. For an object sequence it reads the header, takes the rest as one
 * string and hands that to SequenceDecoder, which first counts the records and then decodes them.
 * Both look up encoded names in the same tables, and both push an object that describes the
 * problem before they raise an error.
 */
#include "pdf/postscript/interpreter/binary_encoding.h"
#include "pdf/postscript/interpreter/machine.h"

#include <bit>
#include <cmath>

namespace {

// The values are the first bytes of the tokens, 132 to 149, so the order of the enumerators
// matters.
enum BinaryToken {
    kInteger32High = 132,
    kInteger32Low,
    kInteger16High,
    kInteger16Low,
    kInteger8,
    kFixedPoint,
    kRealHigh,
    kRealLow,
    kRealNative,
    kBooleanToken,
    kShortString,
    kLongStringHigh,
    kLongStringLow,
    kLiteralSystemName,
    kExecutableSystemName,
    kLiteralUserName,
    kExecutableUserName,
    kNumberArray,
};

// The bits of the byte that says how a fixed-point number or the elements of a number array are stored.
constexpr unsigned kLowByteFirst = 128;
// For example, 34 is 32 + 2: sixteen bits, high byte first, scale 2. The bytes 00 06 then stand
// for 6 / 4 = 1.5.
constexpr unsigned kSixteenBits = 32;
constexpr unsigned kScaleMask = 31;
constexpr unsigned kIEEEReals = 48;

enum class NameTable { System, User };

// Takes up to four bytes: 01 02 is 258 with the high byte first and 513 with the low byte first.
// The cast to an unsigned byte keeps values from 128 on from spreading their sign over the higher
// bits.
std::uint32_t unsignedOf(std::string_view bytes, bool lowFirst)
{
    std::uint32_t value = 0;
    for (std::size_t index = 0; index < bytes.size(); ++index)
        value = value << 8 | static_cast<std::uint8_t>(bytes[lowFirst ? bytes.size() - 1 - index : index]);
    return value;
}

// Scale 0 keeps an integer an integer; any other scale gives a real, so 6 with scale 2 is 1.5. A
// sequence record can bring a scale of up to 65535, for which ldexp simply yields zero where a
// shift would be undefined.
PSObject fixedPoint(std::int32_t value, int scale)
{
    return scale == 0 ? PSObject::Integer(value) : PSObject::Real(std::ldexp(static_cast<float>(value), -scale));
}

// Infinity and NaN are no numbers of the language.
PSObject realOfBits(std::uint32_t bits)
{
    const auto real = std::bit_cast<float>(bits);
    Require(std::isfinite(real), PSError::UndefinedResult);
    return PSObject::Real(real);
}

// Returns a null object when the table has no such entry.
PSObject findEncodedName(PSMachine &machine, NameTable table, std::uint32_t index)
{
    if (table == NameTable::User) {
        // User names are keyed by signed numbers, so the index FFFFFFFF looks up -1.
        const auto found = machine.userNames.find(static_cast<std::int32_t>(index));
        return found == machine.userNames.end() ? PSObject() : found->second;
    }
    // An array in systemNames replaces the built-in table altogether. An index past its end, or an
    // element that is not a name, counts as absent and does not fall back to the built-in names.
    if (machine.systemNames.Is(PSType::Array)) {
        const bool isName = index < machine.systemNames.length && machine.systemNames.Elements()[index].Is(PSType::Name);
        return isName ? machine.systemNames.Elements()[index] : PSObject();
    }
    return GetSystemName(index).empty() ? PSObject() : machine.memory.Name(GetSystemName(index));
}

std::string describeEncodedName(NameTable table, std::uint32_t index)
{
    return (table == NameTable::User ? "user" : "system") + std::to_string(static_cast<std::int32_t>(index));
}

[[noreturn]] void refuseBinary(PSMachine &machine, std::string_view text, PSError error = PSError::SyntaxError)
{
    // The text goes on the stack before the error is raised, so that it is there for whoever
    // handles the error.
    machine.Push(machine.memory.NewString(text));
    Raise(error);
}

// All records become one array, of which nested arrays and the result are intervals.
class SequenceDecoder
{
public:
    // The body starts after the header, and the offsets in the records count from its first byte.
    // A decoder serves for one call of Decode, because the count of records starts at zero only
    // once.
    SequenceDecoder(PSMachine &machine, int type, const PSObject &body) : machine_(machine), type_(type), body_(body) {}

    PSObject Decode(std::size_t topLevelCount)
    {
        // The records must be counted first: the array needs its final size before DecodeArray can
        // take intervals of it. A nested array may point at records further on, which this loop
        // fills in later.
        FindText();
        records_ = machine_.memory.NewArray(count_);
        for (std::size_t index = 0; index < count_; ++index)
            records_.Elements()[index] = DecodeRecord(RecordAt(index));
        // Checked after the loop, so a fault in a single record is reported before a wrong count
        // in the header.
        if (topLevelCount > count_)
            Refuse("array out of bounds");
        return machine_.AsProcedure(records_.Interval(0, topLevelCount));
    }

private:
    static constexpr std::uint32_t kLongestName = 32767;
    // A name record of this length holds an index into the system names, and one of length 0 an
    // index into the user names. Lengths from 32768 to 65534 are refused.
    static constexpr std::uint32_t kSystemNameLength = 65535;

    // What length and value mean depends on the type. For texts and arrays they are a length and a
    // byte offset; for a real, length is the scale and value the number's bits; for an encoded
    // name, value is the index.
    struct Record
    {
        PSRecordType type;
        bool executable;
        bool hasTag;
        std::uint32_t length;
        std::uint32_t value;
    };

    Record RecordAt(std::size_t index) const
    {
        const std::string_view bytes = body_.Text().substr(index * kSequenceRecordSize, kSequenceRecordSize);
        // Odd sequence types store the low byte first, even ones the high byte.
        const bool lowFirst = type_ & 1;
        // The bytes 131 0 0 5 0 0 0 16 in a sequence of type 128 are an executable name (128 + 3)
        // without a tag, with 5 characters at offset 16.
        return {static_cast<PSRecordType>(bytes[0] & (kExecutableRecord - 1)), (bytes[0] & kExecutableRecord) != 0, bytes[1] != 0,
                unsignedOf(bytes.substr(2, 2), lowFirst), unsignedOf(bytes.substr(4), lowFirst)};
    }

    // The records end where the first text begins.
    void FindText()
    {
        // The limit starts at the end of the body and drops as texts turn up. In a body of 26
        // bytes whose second record has 10 characters at offset 16, it falls from 26 to 16, and
        // the loop stops at two records although a third would fit into 26 bytes.
        textStart_ = body_.length;
        for (; (count_ + 1) * kSequenceRecordSize <= textStart_; ++count_) {
            const Record record = RecordAt(count_);
            const bool isName = record.type == PSRecordType::Name || record.type == PSRecordType::ImmediateName;
            // Records of length 0 and names given by index are passed over, as their value is no
            // offset into the text.
            if (record.length != 0 && (record.type == PSRecordType::String || (isName && record.length <= kLongestName)))
                textStart_ = std::min<std::size_t>(textStart_, record.value);
        }
    }

    PSObject DecodeRecord(const Record &record)
    {
        if (record.hasTag)
            Refuse("unused field not zero");
        const auto integer = static_cast<std::int32_t>(record.value);
        switch (record.type) {
        case PSRecordType::Null:
            return {};
        case PSRecordType::Integer:
            return PSObject::Integer(integer);
        case PSRecordType::Real:
            // Length 0 marks the bits of an IEEE real. Otherwise it is the scale of a fixed-point
            // number: value 3 with length 1 is 1.5.
            return record.length == 0 ? realOfBits(record.value) : fixedPoint(integer, static_cast<int>(record.length));
        case PSRecordType::Name:
            return DecodeName(record).AsExecutable(record.executable);
        case PSRecordType::Boolean:
            return PSObject::Boolean(record.value != 0);
        case PSRecordType::String:
            return DecodeText(record, "string out of bounds").AsExecutable(record.executable);
        case PSRecordType::ImmediateName:
            // An immediate name is replaced by its current value, so it must be defined at the
            // time of reading.
            if (const PSObject *value = machine_.Lookup(DecodeName(record)))
                return *value;
            Refuse(*DecodeName(record).name + " undefined", PSError::Undefined);
        case PSRecordType::Array:
            return record.executable ? machine_.AsProcedure(DecodeArray(record)) : DecodeArray(record);
        default:
            Refuse("undefined object type");
        }
    }

    PSObject DecodeText(const Record &record, const char *complaint)
    {
        // An empty text is accepted whatever its offset says.
        if (record.length == 0)
            return body_.Interval(0, 0);
        // A text may not reach into the records or past the body. The sum needs 64 bits: offset
        // FFFFFFFF with length 2 would wrap to 1 in 32 bits and pass.
        if (record.value < count_ * kSequenceRecordSize || std::uint64_t{record.value} + record.length > body_.length)
            Refuse(complaint);
        return body_.Interval(record.value, record.length);
    }

    PSObject DecodeName(const Record &record)
    {
        if (record.length != 0 && record.length != kSystemNameLength) {
            if (record.length > kLongestName)
                Refuse("name too long");
            return machine_.memory.Name(DecodeText(record, "name out of bounds").Text());
        }
        const NameTable table = record.length == 0 ? NameTable::User : NameTable::System;
        const PSObject name = findEncodedName(machine_, table, record.value);
        if (name.Is(PSType::Null))
            Refuse(describeEncodedName(table, record.value) + " undefined", PSError::Undefined);
        return name;
    }

    PSObject DecodeArray(const Record &record)
    {
        if (record.length == 0)
            return records_.Interval(0, 0);
        // Offsets count bytes while the array counts records, so offset 16 is element 2. With
        // length 3 it needs at least five records.
        if (record.value % kSequenceRecordSize != 0)
            Refuse("array offset not divisible by 8");
        if (record.value / kSequenceRecordSize + record.length > count_)
            Refuse("array out of bounds");
        return records_.Interval(record.value / kSequenceRecordSize, record.length);
    }

    [[noreturn]] void Refuse(const std::string &detail, PSError error = PSError::SyntaxError)
    {
        // The size given is that of the body, without the header.
        refuseBinary(machine_,
                     "bin obj seq, type = " + std::to_string(type_) + ", elements = " + std::to_string(count_) +
                         ", size = " + std::to_string(body_.length) + ", " + detail,
                     error);
    }

    PSMachine &machine_;
    int type_;
    PSObject body_;
    PSObject records_;
    std::size_t count_ = 0;
    std::size_t textStart_ = 0;
};

// Made anew for each token, since cutText_ changes while a name, number array or sequence is read
// and is not set back.
class BinaryTokenReader
{
public:
    BinaryTokenReader(PSMachine &machine, PSFile &source) : machine_(machine), source_(source) {}

    PSObject Read(int first)
    {
        if (StartsBinarySequence(first))
            return ReadSequence(first);
        switch (first) {
        case kInteger32High:
        case kInteger32Low:
            return ReadFixedPoint(first == kInteger32Low ? kLowByteFirst : 0);
        case kInteger16High:
        case kInteger16Low:
            return ReadFixedPoint(first == kInteger16Low ? kLowByteFirst | kSixteenBits : kSixteenBits);
        case kInteger8:
            return PSObject::Integer(static_cast<std::int8_t>(ReadUnsigned(1)));
        case kFixedPoint:
            return ReadFixedPoint(ReadUnsigned(1));
        case kRealHigh:
        case kRealLow:
        case kRealNative:
            // Reals in native order are read with the low byte first.
            return realOfBits(ReadUnsigned(4, first != kRealHigh));
        case kBooleanToken:
            return PSObject::Boolean(ReadUnsigned(1) != 0);
        case kShortString:
            return ReadString(ReadUnsigned(1));
        case kLongStringHigh:
        case kLongStringLow:
            return ReadString(ReadUnsigned(2, first == kLongStringLow));
        case kLiteralSystemName:
        case kExecutableSystemName:
            return ReadName(NameTable::System).AsExecutable(first == kExecutableSystemName);
        case kLiteralUserName:
        case kExecutableUserName:
            return ReadName(NameTable::User).AsExecutable(first == kExecutableUserName);
        case kNumberArray:
            return ReadNumberArray();
        default:
            refuseBinary(machine_, std::string(1, static_cast<char>(first)));
        }
    }

private:
    // What is pushed when the data end inside a value, and inside a name, a number array or the header of a sequence.
    static constexpr std::string_view kCutValue = "binary token";
    static constexpr std::string_view kCutStructure = "binary token ";

    std::uint32_t ReadUnsigned(std::size_t size, bool lowFirst = false)
    {
        char bytes[sizeof(std::uint32_t)];
        // A short count means that the data ended inside the value. The size may be at most 4, the
        // room in the buffer.
        if (source_.Read(std::span(bytes, size)) < size)
            refuseBinary(machine_, cutText_);
        return unsignedOf({bytes, size}, lowFirst);
    }

    PSObject ReadFixedPoint(unsigned representation)
    {
        const bool lowFirst = representation & kLowByteFirst;
        const int scale = static_cast<int>(representation & kScaleMask);
        // The cast to 16 bits comes before the widening, so FF FF is -1 and not 65535.
        if (representation & kSixteenBits)
            return fixedPoint(static_cast<std::int16_t>(ReadUnsigned(2, lowFirst)), scale);
        return fixedPoint(static_cast<std::int32_t>(ReadUnsigned(4, lowFirst)), scale);
    }

    PSObject ReadString(std::size_t length)
    {
        const PSObject string = machine_.memory.NewString(length);
        // This uses kCutValue whatever cutText_ holds, so a sequence cut off in its body is
        // reported differently from one cut off in its header.
        if (source_.Read(string.Bytes()) < length)
            refuseBinary(machine_, kCutValue);
        return string;
    }

    PSObject ReadName(NameTable table)
    {
        cutText_ = kCutStructure;
        const std::uint32_t index = ReadUnsigned(1);
        const PSObject name = findEncodedName(machine_, table, index);
        if (name.Is(PSType::Name))
            return name;
        // Here the description is pushed as a name, such as system200, while SequenceDecoder
        // pushes a string.
        machine_.Push(machine_.memory.Name(describeEncodedName(table, index)));
        Raise(PSError::Undefined);
    }

    PSObject ReadNumberArray()
    {
        cutText_ = kCutStructure;
        unsigned representation = ReadUnsigned(1);
        const bool lowFirst = representation & kLowByteFirst;
        const unsigned form = representation & ~kLowByteFirst;
        const bool areReals = form == kIEEEReals || form == kIEEEReals + 1;
        // Forms from 48 on also contain the bit for sixteen bits, yet their elements take four
        // bytes. Form 50 therefore becomes 18, a 32-bit number with scale 18.
        if (form >= kIEEEReals)
            representation &= ~kSixteenBits;
        const PSObject array = machine_.memory.NewArray(ReadUnsigned(2, lowFirst));
        for (PSObject &element : array.Elements())
            element = areReals ? realOfBits(ReadUnsigned(4, lowFirst)) : ReadFixedPoint(representation);
        return array;
    }

    PSObject ReadSequence(int type)
    {
        cutText_ = kCutStructure;
        const bool lowFirst = type & 1;
        std::size_t count = ReadUnsigned(1);
        // A count byte of 0 announces the long header, with two bytes for the count and four for
        // the total size, instead of one and two.
        const bool isExtended = count == 0;
        if (isExtended)
            count = ReadUnsigned(2, lowFirst);
        const std::size_t headerSize = isExtended ? 8 : 4;
        const std::size_t total = ReadUnsigned(headerSize / 2, lowFirst);
        // The total includes the header, so 30 with a short header leaves a body of 26 bytes. A
        // smaller total than the header would make the unsigned subtraction below wrap around.
        if (total < headerSize)
            refuseBinary(machine_, "bin obj seq ");
        return SequenceDecoder(machine_, type, ReadString(total - headerSize)).Decode(count);
    }

    PSMachine &machine_;
    PSFile &source_;
    std::string_view cutText_ = kCutValue;
};

} // namespace

PSObject ReadBinaryToken(PSMachine &machine, PSFile &source, int first)
{
    return BinaryTokenReader(machine, source).Read(first);
}
