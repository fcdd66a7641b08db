/*
 * Encodes what is written to a filter and passes the result to the file behind link. Encoder cuts
 * the input into pieces and writes what Encode yields for each; the derived classes keep an
 * unfinished group or run in their own members between calls. On closing, Finish adds that rest
 * and any end marker, so the output is complete only then.
 */
#include "pdf/postscript/interpreter/filters.h"
#include "pdf/postscript/interpreter/machine.h"

namespace {

// An encoder hands on every complete unit at once. This one is NullEncode.
class Encoder : public PSFile
{
public:
    Encoder(PSMachine &machine, const PSFilterParameters &) : PSFile(machine) { machine.memory.Claim(2 * kPieceSize); }

    PSFileInfo GetInfo() const override { return {"Filter", "NullEncode"}; }

protected:
    virtual void Encode(char byte, std::string &out) { out += byte; }
    virtual void Finish(std::string &) {}

    void Consume(std::string_view bytes) final
    {
        // Working in pieces bounds the size of out, however long the input is.
        for (std::size_t start = 0; start < bytes.size(); start += kPieceSize) {
            std::string out;
            for (const char byte : bytes.substr(start, kPieceSize))
                Encode(byte, out);
            link.File().Write(out);
        }
    }

    // An unfinished group or run is not written here, since later bytes may still join it.
    void OnFlush() final { link.File().Flush(); }

    void OnClose() final
    {
        std::string out;
        Finish(out);
        link.File().Write(out);
    }

private:
    static constexpr std::size_t kPieceSize = 512;
};

class HexEncoder : public Encoder
{
public:
    using Encoder::Encoder;

    PSFileInfo GetInfo() const override { return {"Filter", "ASCIIHexEncode"}; }

protected:
    void Encode(char byte, std::string &out) override
    {
        static constexpr int kBytesPerLine = 36;
        AppendHexDigits(byte, out);
        column_ = (column_ + 1) % kBytesPerLine;
        if (column_ == 0)
            out += '\n';
    }

    void Finish(std::string &out) override { out += '>'; }

private:
    int column_ = 0;
};

class ASCII85Encoder : public Encoder
{
public:
    using Encoder::Encoder;

    PSFileInfo GetInfo() const override { return {"Filter", "ASCII85Encode"}; }

protected:
    void Encode(char byte, std::string &out) override
    {
        static constexpr std::size_t kLineLength = 70;
        group_ |= std::uint32_t{static_cast<std::uint8_t>(byte)} << (24 - 8 * count_);
        if (++count_ < kGroupSize)
            return;
        const std::string digits = group_ == 0 ? "z" : GetDigits();
        out += digits;
        column_ += digits.size();
        // The test follows a whole group, so a line that stood at 70 characters grows to 75.
        if (column_ > kLineLength) {
            out += '\n';
            column_ = 0;
        }
        group_ = 0;
        count_ = 0;
    }

    void Finish(std::string &out) override
    {
        // A rest of n bytes becomes n + 1 digits, with the missing bytes taken as 0. A lone letter
        // A gives 5l. A lone zero byte gives !! and not z, which would decode to four bytes.
        if (count_ > 0)
            out += GetDigits().substr(0, count_ + 1);
        out += "~>";
    }

private:
    static constexpr int kGroupSize = 4;

    std::string GetDigits() const
    {
        static constexpr int kBase = 85;
        std::string digits;
        // The lowest digit comes first, so each new one goes in front. Five are made even if the
        // rest is already 0.
        for (std::uint32_t rest = group_; digits.size() <= kGroupSize; rest /= kBase)
            digits.insert(digits.begin(), static_cast<char>('!' + rest % kBase));
        return digits;
    }

    std::uint32_t group_ = 0;
    int count_ = 0;
    std::size_t column_ = 0;
};

class RunLengthEncoder : public Encoder
{
public:
    RunLengthEncoder(PSMachine &machine, const PSFilterParameters &parameters)
        : Encoder(machine, parameters), recordSize_(parameters.recordSize)
    {
    }

    PSFileInfo GetInfo() const override { return {"Filter", "RunLengthEncode"}; }

protected:
    void Encode(char byte, std::string &out) override
    {
        if (run_.size() == kLongestRun || (Repeats() && byte != run_[0]))
            EmitRun(out);
        // A literal run may end in two equal bytes, but a third starts a repeat. For abbbc, the
        // third b sends out a with the length byte 0 and leaves bbb in run_; the c then sends out
        // b with the length byte 254.
        if (!Repeats() && run_.ends_with(std::string(2, byte))) {
            run_.resize(run_.size() - 2);
            EmitRun(out);
            run_.assign(2, byte);
        }
        run_ += byte;
        // inRecord_ is at least 1 here, so a record size of 0 never matches and runs are not cut
        // at records.
        if (++inRecord_ == recordSize_) {
            EmitRun(out);
            inRecord_ = 0;
        }
    }

    void Finish(std::string &out) override
    {
        EmitRun(out);
        // Literal runs use the length bytes 0 to 127 and repeats 129 to 255, which leaves 128 free
        // to mark the end.
        out += static_cast<char>(kLongestRun);
    }

private:
    static constexpr std::size_t kLongestRun = 128;
    static constexpr std::size_t kRepeatBase = 257;

    bool Repeats() const { return run_.size() >= 2 && run_[0] == run_[1]; }

    void EmitRun(std::string &out)
    {
        if (Repeats())
            out.append({static_cast<char>(kRepeatBase - run_.size()), run_[0]});
        else if (!run_.empty())
            out.append(1, static_cast<char>(run_.size() - 1)).append(run_);
        run_.clear();
    }

    std::int64_t recordSize_;
    std::int64_t inRecord_ = 0;
    std::string run_;
};

template<class Filter>
PSFile &makeEncoder(PSMachine &machine, const PSFilterParameters &parameters)
{
    return machine.memory.New<Filter>(machine, parameters);
}

} // namespace

void AppendHexDigits(char byte, std::string &out)
{
    static constexpr std::string_view kDigits = "0123456789abcdef";
    // The mask removes the sign bits that the shift brings in where char is signed, so 0xAF gives
    // af.
    out += kDigits[byte >> 4 & 0xf];
    out += kDigits[byte & 0xf];
}

std::span<const PSFilterKind> GetEncodeFilters()
{
    static constexpr PSFilterKind kFilters[] = {
        {"ASCIIHexEncode", kWriteAccess, makeEncoder<HexEncoder>},
        {"ASCII85Encode", kWriteAccess, makeEncoder<ASCII85Encoder>},
        {"RunLengthEncode", kWriteAccess, makeEncoder<RunLengthEncoder>},
        {"NullEncode", kWriteAccess, makeEncoder<Encoder>},
    };
    return kFilters;
}
