#pragma once

#include "pdf/objects/file_writer.h"

// Writes a whole document: what the trailer reaches, numbered in the order in which it is met. Objects that lay in object
// streams go back into some; all others are written plainly.
class GADocWriter : public GAFileWriter
{
public:
    using GAFileWriter::GAFileWriter;
    void WriteFull(GOutStream &out);

private:
    void WritePacked(std::span<const GAObject> objects, GAObjectID id, GOutStream &out);
};
