/*
 * Turns an array and everything it holds into one binary object sequence: a header, then
 * fixed-size records, then the bytes of strings and names. A recursive walk fills the records and
 * gathers the text apart from them, because both grow at the same time. After the walk the
 * references to text are filled in and the three parts are joined. An object without a binary
 * form, too deep a nesting or too large a body raises a PostScript error.
 */
#include "pdf/postscript/interpreter/binary_encoding.h"
#include "pdf/postscript/interpreter/machine.h"

#include <bit>

namespace {

class SequenceWriter
{
public:
    explicit SequenceWriter(int objectFormat) : objectFormat_(objectFormat) {}

    // Call this once per writer, since the members it fills are not cleared.
    std::string Write(const PSObject &array, int tag)
    {
        records_.resize(kSequenceRecordSize);
        WriteRecord(0, array, 0);
        // Fill leaves the second byte of a record at 0, so only the first record carries the tag.
        records_[1] = static_cast<char>(tag);
        // Text offsets count from the first record, so they are known only now.
        for (const auto &[record, offset] : textOffsets_)
            Store(records_, record + kValueField, 4, records_.size() + offset);

        std::string header(kSequenceRecordSize, 0);
        header[0] = static_cast<char>(kFirstSequenceByte - 1 + objectFormat_);
        Store(header, kLengthField, 2, array.length);
        Store(header, kValueField, 4, header.size() + records_.size() + text_.size());
        return header + records_ + text_;
    }

private:
    static constexpr std::size_t kLengthField = 2;
    static constexpr std::size_t kValueField = 4;
    static constexpr std::size_t kLongestBody = 65536;
    static constexpr int kDeepestArray = 100;

    void WriteRecord(std::size_t record, const PSObject &object, int depth)
    {
        switch (object.type) {
        case PSType::Null:
            return Fill(record, PSRecordType::Null, false, 0, 0);
        case PSType::Mark:
            return Fill(record, PSRecordType::Mark, object.executable, 0, 0);
        case PSType::Integer:
            return Fill(record, PSRecordType::Integer, false, 0, static_cast<std::uint32_t>(object.integer));
        case PSType::Boolean:
            return Fill(record, PSRecordType::Boolean, false, 0, object.integer);
        case PSType::Real:
            return Fill(record, PSRecordType::Real, false, 0, std::bit_cast<std::uint32_t>(object.real));
        case PSType::Name:
            return WriteText(record, PSRecordType::Name, object.executable, object.Text());
        case PSType::Operator:
            return WriteText(record, PSRecordType::Name, true, object.definition->name);
        case PSType::String:
            return WriteText(record, PSRecordType::String, object.executable, object.Text());
        case PSType::Array:
            return WriteArray(record, object, depth);
        default:
            Raise(PSError::TypeCheck);
        }
    }

    void WriteText(std::size_t record, PSRecordType type, bool executable, std::string_view text)
    {
        RequireRoom(text.size());
        Fill(record, type, executable, text.size(), 0);
        // With 8-byte records, an array of (ab) and (cde) notes the offsets 0 and 2 here. Its
        // three records take 24 bytes, so Write stores 24 and 26.
        textOffsets_.emplace_back(record, text_.size());
        text_ += text;
    }

    void WriteArray(std::size_t record, const PSObject &array, int depth)
    {
        // An array can contain itself, so the recursion needs a bound. The outermost array has
        // depth 0, which lets 100 levels pass.
        Require(depth < kDeepestArray, PSError::LimitCheck);
        RequireRoom(array.length * kSequenceRecordSize);
        const std::size_t first = records_.size();
        Fill(record, PSRecordType::Array, array.executable, array.length, first);
        // The elements get adjoining records before any is written, so arrays nested in them
        // append theirs behind the whole block. Records are named by offset, as resize may move
        // the storage.
        records_.resize(first + array.length * kSequenceRecordSize);
        for (std::size_t index = 0; index < array.length; ++index)
            WriteRecord(first + index * kSequenceRecordSize, array.Elements()[index], depth + 1);
    }

    void RequireRoom(std::size_t more) const
    {
        // The first record is already counted here, so a text that passes is shorter than 65536
        // bytes and its length fits the two-byte field.
        Require(records_.size() + text_.size() + more <= kLongestBody, PSError::LimitCheck);
    }

    void Fill(std::size_t record, PSRecordType type, bool executable, std::size_t length, std::size_t value)
    {
        records_[record] = static_cast<char>(static_cast<int>(type) + (executable ? kExecutableRecord : 0));
        Store(records_, record + kLengthField, 2, length);
        Store(records_, record + kValueField, 4, value);
    }

    // The even formats put the low byte first.
    void Store(std::string &bytes, std::size_t position, std::size_t size, std::size_t value) const
    {
        for (std::size_t index = 0; index < size; ++index, value >>= 8)
            bytes[position + (objectFormat_ % 2 == 0 ? index : size - 1 - index)] = static_cast<char>(value);
    }

    int objectFormat_;
    std::string records_;
    std::string text_;
    std::vector<std::pair<std::size_t, std::size_t>> textOffsets_;
};

} // namespace

std::string WriteBinarySequence(const PSMachine &machine, const PSObject &array, int tag)
{
    return SequenceWriter(machine.objectFormat).Write(array, tag);
}
