/*
 * Carries a fixed set of information entries from source documents to a target, where an empty
 * text stands for an entry that is absent or was dropped.
 */
#include "pdf/splitmerge/document_info.h"

GKeptInfo::GKeptInfo(GODocument &source)
{
    for (std::size_t i = 0; i < keys.size(); ++i)
        texts_[i] = source.GetDocInfo(keys[i]);
}

// Once dropped, an entry stays dropped: its empty text either equals the other's or is cleared
// again. Calling this for each further source leaves what all have in common.
void GKeptInfo::KeepShared(const GKeptInfo &other)
{
    for (std::size_t i = 0; i < keys.size(); ++i)
        if (texts_[i] != other.texts_[i])
            texts_[i].clear();
}

void GKeptInfo::ApplyTo(GODocument &target) const
{
    for (std::size_t i = 0; i < keys.size(); ++i)
        if (!texts_[i].empty())
            target.SetDocInfo(keys[i], texts_[i]);
}
