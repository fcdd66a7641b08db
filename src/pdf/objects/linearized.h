#pragma once

#include "pdf/objects/hint_tables.h"
#include "pdf/objects/writer.h"

// Writes a whole document so that it can be read a page at a time. The objects are measured first, and then the file is
// written once from its start to its end. No object goes into an object stream.
class GALinearizedWriter : public GADocWriter
{
public:
    using GADocWriter::GADocWriter;

    // A document without pages has no first page to put in front, and is written in the ordinary way.
    void WriteLinearized(GOutStream &out);

private:
    // What stands before the objects, and what follows them.
    struct Frame
    {
        std::string front;
        std::string hints;
        std::string back;
    };

    void Number();
    void Measure();
    Frame MakeFrame();
    Frame MakeFrameFor(std::uint64_t dictionaryEnd, std::uint64_t frontEnd);
    std::string MakeHintStream(std::uint64_t frontEnd) const;

    GALinearPlan plan_;

    // The objects in the order of the file.
    std::vector<GAObject> body_;

    // The places by number in the document, with offsets that count from the first object.
    std::unordered_map<std::uint32_t, GALinearPlace> places_;
    std::uint64_t bodyLength_ = 0;
    std::uint32_t dictionaryNumber_ = 0;
    std::uint32_t hintNumber_ = 0;
};
