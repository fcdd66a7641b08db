/*
 * Writes a document so that its first page can be shown before the whole file has arrived. The
 * objects are planned, numbered and measured in a dry run, and then the parts around them are
 * built from those measurements. Numbering must precede measuring, as the digits of the numbers
 * affect the lengths, and the frame needs both. The body is written only after the front and the
 * hint stream have their final sizes.
 */
#include "pdf/objects/linearized.h"

#include "foundation/events/progress.h"

namespace {
class CountingOutStream : public GOutStream
{
public:
    // Keeps only the count, so a large body can be measured without being held in memory.
    void Write(std::string_view bytes) override { position_ += bytes.size(); }
};
} // namespace

void GALinearizedWriter::WriteLinearized(GOutStream &out)
{
    const std::vector<GADict> pages = PrepareForLinearizing(document_);
    // The steps below read the first page of the plan and need at least one.
    if (pages.empty())
        return WriteFull(out);
    std::vector<GAObject> objects = Gather();
    // Duplicates are merged before planning, because the plan asks GetKept which object stands for
    // which.
    MergeDuplicates(objects);
    plan_ = MakeLinearPlan(document_, pages, objects, [this](const GAObject &object) { return GetKept(object); });
    Number();

    const GProgressStep step(writingWeight);
    Measure();
    const Frame frame = MakeFrame();
    out.Write(frame.front);
    out.Write(frame.hints);
    WriteObjects(body_, out);
    out.Write(frame.back);
}

// The main table holds the low numbers. The first-page table holds the dictionary, the objects up to the end of the first
// page, and the hint stream.
void GALinearizedWriter::Number()
{
    const auto append = [this](const GALinearPlan::Run &run) { body_.insert(body_.end(), run.begin(), run.end()); };
    append(plan_.opening);
    for (const GALinearPlan::Group &page : plan_.pages)
        append(page.objects);
    append(plan_.shared);
    append(plan_.rest);

    // With 10 objects, 4 of them in front, the other 6 get 1 to 6, the dictionary 7, those in
    // front 8 to 11 and the hint stream 12.
    const std::size_t inFront = plan_.opening.size() + plan_.pages[0].objects.size();
    std::uint32_t next = 1;
    for (const GAObject &object : std::span(body_).subspan(inFront))
        IDOf(object) = {next++, 0};
    dictionaryNumber_ = next++;
    for (const GAObject &object : std::span(body_).first(inFront))
        IDOf(object) = {next++, 0};
    hintNumber_ = next;
}

void GALinearizedWriter::Measure()
{
    CountingOutStream counter;
    for (const GAObject &object : body_) {
        const std::uint64_t before = counter.GetPosition();
        WriteObject(object, counter);
        // Keyed by the number in the document, while the place holds the new one. Offset plus
        // length is the offset of the next object.
        places_[object.GetObjectNumber()] = {IDOf(object).number, before + 1, counter.GetPosition() - before};
    }
    bodyLength_ = counter.GetPosition();
}

std::string GALinearizedWriter::MakeHintStream(std::uint64_t frontEnd) const
{
    const GAHintTables tables = MakeHintTables(plan_, [&](const GAObject &object) {
        GALinearPlace place = places_.at(object.GetObjectNumber());
        // The hint stream's own size is left out here, since hint offsets count as if it were not
        // there.
        place.offset += frontEnd;
        return place;
    });
    GMemoryOutStream out;
    WriteOwnStream({hintNumber_, 0}, tables.entries, tables.data, out);
    return out.TakeBytes();
}

// The front holds offsets that depend on its own length. It is made again with more room until everything fits.
GALinearizedWriter::Frame GALinearizedWriter::MakeFrame()
{
    std::uint64_t dictionaryEnd = 0;
    std::uint64_t frontEnd = 0;
    // The first round guesses zero. Padding never lets a part come out shorter than its guess, so
    // the guesses only grow until a round reproduces them.
    for (;;) {
        Frame frame = MakeFrameFor(dictionaryEnd, frontEnd);
        const std::uint64_t tableStart = frame.front.find("\rxref");
        if (tableStart == dictionaryEnd && frame.front.size() == frontEnd)
            return frame;
        dictionaryEnd = tableStart;
        frontEnd = frame.front.size();
    }
}

static void padWithBlanks(std::string &text, std::uint64_t length)
{
    if (text.size() < length)
        text.resize(length, ' ');
}

GALinearizedWriter::Frame GALinearizedWriter::MakeFrameFor(std::uint64_t dictionaryEnd, std::uint64_t frontEnd)
{
    Frame frame{MakeHeader(), MakeHintStream(frontEnd), {}};
    const std::uint64_t bodyStart = frontEnd + frame.hints.size();
    // Entry 0 heads the free list, so this table covers every number below the dictionary's and
    // its size equals that number.
    Entries main{{0, freeListHead}};
    // The front is still just the header here, so its size is where the dictionary will begin.
    Entries first{{dictionaryNumber_, {.kind = GAXRefEntry::InUse, .offset = frame.front.size()}},
                  {hintNumber_, {.kind = GAXRefEntry::InUse, .offset = frontEnd + 1}}};
    for (const auto &[number, place] : places_) {
        Entries &table = place.number < dictionaryNumber_ ? main : first;
        table[place.number] = {.kind = GAXRefEntry::InUse, .offset = bodyStart + place.offset};
    }
    const std::string mainTable = MakeTable(main);
    // One more for the carriage return that begins the back.
    const std::uint64_t mainStart = bodyStart + bodyLength_ + 1;
    frame.back = "\r" + mainTable + "trailer<</Size " + std::to_string(dictionaryNumber_) + ">>" + MakeEnd(dictionaryEnd + 1);

    // Entries have a fixed length, so /T is found by counting back from the table's end: 7 entries
    // take 140 bytes, and one more leads to the byte before the first.
    constexpr std::size_t entryLength = 20;
    const GALinearPlan::Run &firstPage = plan_.pages[0].objects;
    const GALinearPlace last = places_.at(firstPage.back().GetObjectNumber());
    const std::pair<const char *, std::uint64_t> values[] = {
        {" 0 obj<</Linearized 1/L ", bodyStart + bodyLength_ + frame.back.size()},
        {"/H[", frontEnd + 1},
        {" ", frame.hints.size()},
        {"]/O ", IDOf(firstPage.front()).number},
        {"/E ", bodyStart + last.offset + last.length},
        {"/N ", plan_.pages.size()},
        {"/T ", mainStart + mainTable.size() - entryLength * main.size() - 1},
    };
    frame.front += std::to_string(dictionaryNumber_);
    for (const auto &[text, value] : values)
        frame.front += text + std::to_string(value);
    frame.front += ">>\rendobj";
    // Blanks bring the first table to the offset that the end of the file already names.
    padWithBlanks(frame.front, dictionaryEnd);
    // The hint stream has the highest number, so the size is one more.
    frame.front += "\r" + MakeTable(first) + "trailer<<" + MakeTrailerEntries(hintNumber_ + 1, mainStart) + ">>" + MakeEnd(0);
    padWithBlanks(frame.front, frontEnd);
    return frame;
}
