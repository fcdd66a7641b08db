#pragma once

#include "pdf/objects/file_writer.h"

// Writes the section that an incremental save appends to the document's file: the changed and the new objects, and the
// numbers that have become free.
class GAUpdateWriter : public GAFileWriter
{
public:
    // Decides what is to be written. Reading the objects for that may show that the file needs a repair.
    GAUpdateWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security);

    std::string MakeUpdate();

private:
    void FreeDeletedNumbers();
    std::vector<GAObject> FindChanged();
    bool RefersToNewObject(const GAObject &object);
    void AddNewObjects(const GAObject &referrer);
    GAObjectID TakeNumber();
    void LinkFreeNumbers();

    std::vector<GAObject> objects_;

    // The numbers that the file has to give away, the smallest one last.
    std::vector<GAObjectID> reusable_;

    // The first number that the file has never used.
    std::uint32_t size_;
};
