/*
 * Implements the decoding filters as files that read from the file behind link and hand out
 * decoded bytes block by block. All but the eexec decoder share one Produce, which calls
 * DecodeUnit until enough is buffered and turns the outcome into data, an end or an error. The
 * eexec decoder first finds out which form its input has, then decrypts it, and its Close returns
 * what was read too far. The hexadecimal unit decoder serves both kinds.
 */
#include "foundation/filters/hex.h"
#include "foundation/filters/white_space.h"
#include "pdf/postscript/interpreter/filters.h"
#include "pdf/postscript/interpreter/machine.h"
#include "pdf/postscript/type1/cipher.h"

static int readBehindWhiteSpace(PSFile &source)
{
    int byte = source.Read();
    while (isWhiteSpace(byte))
        byte = source.Read();
    return byte;
}

// Adds one byte from two digits, high half first. A '>' after a single digit acts as if a 0 stood
// before it, so 4> gives 0x40.
PSDecoded DecodeHexByte(PSFile &source, std::string &out)
{
    int value = 0;
    for (const int shift : {4, 0}) {
        const int byte = readBehindWhiteSpace(source);
        if (byte == PSFile::kEnd)
            return PSDecoded::SourceEnded;
        if (byte == '>') {
            if (shift == 0)
                out += static_cast<char>(value);
            return PSDecoded::End;
        }
        if (HexDigitValue(byte) < 0)
            return PSDecoded::BadCharacter;
        value |= HexDigitValue(byte) << shift;
    }
    out += static_cast<char>(value);
    return PSDecoded::More;
}

PSDecoded DecodeASCII85Group(PSFile &source, std::string &out)
{
    static constexpr int kDigits = 5;
    static constexpr int kBase = 85;
    PSDecoded outcome = PSDecoded::More;
    // Five digits can reach 85^5 - 1 = 4437053124, which is more than 32 bits hold. The wide type
    // lets the check behind the loop see that.
    std::uint64_t value = 0;
    int digits = 0;
    while (digits < kDigits && outcome == PSDecoded::More) {
        const int byte = readBehindWhiteSpace(source);
        // A z stands for four zero bytes and is accepted only in place of a whole group. value is
        // still 0 here.
        if (byte == 'z' && digits == 0) {
            digits = kDigits;
        } else if (byte >= '!' && byte <= 'u') {
            value = value * kBase + (byte - '!');
            ++digits;
        } else if (byte == PSFile::kEnd) {
            outcome = PSDecoded::SourceEnded;
        } else if (byte == '~' && readBehindWhiteSpace(source) == '>') {
            outcome = PSDecoded::End;
        } else {
            return PSDecoded::BadCharacter;
        }
    }
    if (digits < 2)
        return outcome;
    // A short group of n digits gives n - 1 bytes. Filling up with the highest digit makes up for
    // the digits that were cut off: 5l has the digits 20 and 75 and grows to 1090685999, whose top
    // byte is 65, the letter A. Filling with zeros would give 64.
    for (int missing = digits; missing < kDigits; ++missing)
        value = value * kBase + kBase - 1;
    if (value > UINT32_MAX)
        return PSDecoded::BadCharacter;
    for (int index = 0; index < digits - 1; ++index)
        out += static_cast<char>(value >> (24 - 8 * index));
    return outcome;
}

namespace {

// A decoder holds its last byte back until it knows whether more follow. So whoever has read all the data has also
// consumed the end marker.
class Decoder : public PSFile
{
public:
    Decoder(PSMachine &machine, std::string_view name) : PSFile(machine), name_(name) { machine.memory.Claim(2 * kBufferSize); }

    PSFileInfo GetInfo() const override { return {"Filter", name_}; }

protected:
    virtual PSDecoded DecodeUnit(PSFile &source, std::string &out) = 0;

    // Whether data without their end marker are an error.
    virtual bool NeedsEndMarker() const { return false; }

    std::string_view Produce() final
    {
        // The bytes of the last call are dropped only now, because the view it returned points
        // into buffer_. outcome_ is kept, so no unit is read after the end or an error.
        buffer_.erase(0, delivered_);
        while (outcome_ == PSDecoded::More && WantsMore())
            outcome_ = DecodeUnit(link.File(), buffer_);
        Require(outcome_ != PSDecoded::BadCharacter, PSError::IOError);
        // Data in front of a missing marker are delivered first; the next call finds the buffer
        // empty and raises the error.
        Require(outcome_ != PSDecoded::SourceEnded || !buffer_.empty() || !NeedsEndMarker(), PSError::IOError);
        // While more may follow, the loop leaves at least two bytes, so the view is empty only
        // when the data have ended.
        delivered_ = outcome_ == PSDecoded::More ? buffer_.size() - 1 : buffer_.size();
        return std::string_view(buffer_).substr(0, delivered_);
    }

private:
    static constexpr std::size_t kBufferSize = 512;

    // A source that is a procedure is not called before its data are needed.
    bool WantsMore() const { return buffer_.size() < 2 || (buffer_.size() < kBufferSize && !link.File().GetBuffered().empty()); }

    std::string_view name_;
    std::string buffer_;
    std::size_t delivered_ = 0;
    PSDecoded outcome_ = PSDecoded::More;
};

class HexDecoder : public Decoder
{
public:
    HexDecoder(PSMachine &machine, const PSFilterParameters &) : Decoder(machine, "ASCIIHexDecode") {}

protected:
    PSDecoded DecodeUnit(PSFile &source, std::string &out) override { return DecodeHexByte(source, out); }
    bool NeedsEndMarker() const override { return true; }
};

class ASCII85Decoder : public Decoder
{
public:
    ASCII85Decoder(PSMachine &machine, const PSFilterParameters &) : Decoder(machine, "ASCII85Decode") {}

protected:
    PSDecoded DecodeUnit(PSFile &source, std::string &out) override { return DecodeASCII85Group(source, out); }
};

class RunLengthDecoder : public Decoder
{
public:
    RunLengthDecoder(PSMachine &machine, const PSFilterParameters &) : Decoder(machine, "RunLengthDecode") {}

protected:
    PSDecoded DecodeUnit(PSFile &source, std::string &out) override
    {
        static constexpr int kEndOfData = 128;
        static constexpr int kRepeatBase = 257;
        const int length = source.Read();
        if (length == kEnd || length == kEndOfData)
            return PSDecoded::End;
        // A length below 128 announces length + 1 literal bytes. One above it announces a single
        // byte to be repeated 257 - length times, so 255 gives two copies.
        const bool repeats = length > kEndOfData;
        for (int left = repeats ? 1 : length + 1; left > 0; --left) {
            const int byte = source.Read();
            if (byte == kEnd)
                return PSDecoded::SourceEnded;
            out.append(repeats ? kRepeatBase - length : 1, static_cast<char>(byte));
        }
        return PSDecoded::More;
    }
};

class SubFileDecoder : public Decoder
{
public:
    SubFileDecoder(PSMachine &machine, const PSFilterParameters &parameters)
        : Decoder(machine, "SubFileDecode"), count_(parameters.endCount)
    {
        machine.memory.Claim(std::uint64_t{parameters.endText.length} * 4);
        endText_ = parameters.endText.Text();
    }

protected:
    PSDecoded DecodeUnit(PSFile &source, std::string &out) override
    {
        const int byte = source.Read();
        if (byte == kEnd) {
            out += candidate_;
            return PSDecoded::SourceEnded;
        }
        candidate_ += static_cast<char>(byte);
        if (endText_.empty() || candidate_ == endText_)
            return CountOccurrence(out);
        // Lets go of as few bytes as possible, so that the rest can still begin the end text. With
        // the end text aab, the candidate aaa releases one a and keeps aa. An empty rest always
        // fits, which ends the loop. Each attempt is charged, since a long end text can make many
        // of them necessary.
        std::size_t start = 0;
        for (; !endText_.starts_with(std::string_view(candidate_).substr(start)); ++start)
            machine_.memory.SpendOnBytes(candidate_.size());
        machine_.memory.SpendOnBytes(candidate_.size());
        out.append(candidate_, 0, start);
        candidate_.erase(0, start);
        return PSDecoded::More;
    }

private:
    // Without an end text every byte counts as an occurrence, and a count of 0 means no limit.
    PSDecoded CountOccurrence(std::string &out)
    {
        // With a count of 0 the first end text ends the data and is not passed on. With a positive
        // count each occurrence is passed on, the last one included.
        if (count_ == 0 && !endText_.empty())
            return PSDecoded::End;
        out += candidate_;
        candidate_.clear();
        return count_ > 0 && --count_ == 0 ? PSDecoded::End : PSDecoded::More;
    }

    std::int32_t count_;
    std::string endText_;

    // Bytes that may be the beginning of the end text.
    std::string candidate_;
};

// Only the binary form is read ahead in blocks. Hexadecimal data are taken one byte at a time, so
// Close has nothing to return for them.
class EexecDecoder : public PSFile
{
public:
    EexecDecoder(PSMachine &machine, const PSFilterParameters &) : PSFile(machine) { machine.memory.Claim(kBufferSize); }

    PSFileInfo GetInfo() const override { return {"Filter", "eexec"}; }

    // An error or stop may end the section while it is being read, and must take systemdict off as well.
    void Close() override
    {
        // A second Close must not move the source back or take a dictionary off again.
        if (IsClosed())
            return;
        // What was decrypted ahead is the clear text behind the section, so the source gets it back.
        if (form_ == Form::Binary)
            link.File().Skip(-std::ssize(GetBuffered()));
        if (machine_.dicts.size() > PSMachine::kPermanentDicts && machine_.dicts.back().body == machine_.systemDict.body)
            machine_.dicts.pop_back();
        MarkClosed();
    }

protected:
    std::string_view Produce() override
    {
        if (form_ == Form::Unknown && !ReadLeadBytes())
            return {};
        // This also drops the decrypted lead bytes. They were decrypted only to bring the cipher
        // into the state that the data behind them need.
        buffer_.clear();
        if (form_ == Form::Hexadecimal) {
            ReadHexByte();
        } else if (link.File().Peek() != kEnd) {
            // Close counts the bytes to return in clear text, so it relies on one clear byte for
            // each byte taken here.
            buffer_ = link.File().GetBuffered().substr(0, kBufferSize);
            link.File().Skip(std::ssize(buffer_));
        }
        cipher_.Decrypt(buffer_);
        return buffer_;
    }

private:
    enum class Form { Unknown, Binary, Hexadecimal };
    static constexpr std::size_t kBufferSize = 1024;

    bool ReadLeadBytes()
    {
        while (IsEexecSpace(link.File().Peek()))
            link.File().Read();
        std::string lead(kCipherLeadBytes, 0);
        // form_ stays Unknown when the source is too short, and Produce then returns an empty
        // view.
        if (link.File().Read(lead) < lead.size())
            return false;
        form_ = IsHexadecimalEexec(lead) ? Form::Hexadecimal : Form::Binary;
        buffer_ = lead;
        if (form_ == Form::Hexadecimal) {
            // Two characters make one byte, so the characters read so far give only half of the
            // lead bytes. The two ReadHexByte calls fetch the others.
            buffer_.clear();
            for (int digit = 0; digit < kCipherLeadBytes; digit += 2)
                buffer_ += static_cast<char>(HexDigitValue(lead[digit]) << 4 | HexDigitValue(lead[digit + 1]));
            ReadHexByte();
            ReadHexByte();
        }
        cipher_.Decrypt(buffer_);
        return true;
    }

    void ReadHexByte()
    {
        const PSDecoded outcome = DecodeHexByte(link.File(), buffer_);
        // The end of the source adds nothing to buffer_, while a '>' counts as an error in an
        // eexec section.
        Require(outcome == PSDecoded::More || outcome == PSDecoded::SourceEnded, PSError::IOError);
    }

    Form form_ = Form::Unknown;
    Type1Cipher cipher_{kEexecKey};
    std::string buffer_;
};

template<class Filter>
PSFile &makeDecoder(PSMachine &machine, const PSFilterParameters &parameters)
{
    return machine.memory.New<Filter>(machine, parameters);
}

} // namespace

std::span<const PSFilterKind> GetDecodeFilters()
{
    static constexpr PSFilterKind kFilters[] = {
        {"ASCIIHexDecode", kReadAccess, makeDecoder<HexDecoder>},
        {"ASCII85Decode", kReadAccess, makeDecoder<ASCII85Decoder>},
        {"RunLengthDecode", kReadAccess, makeDecoder<RunLengthDecoder>},
        {"SubFileDecode", kReadAccess, makeDecoder<SubFileDecoder>},
        {"EExecDecode", kReadAccess, makeDecoder<EexecDecoder>},
    };
    return kFilters;
}
