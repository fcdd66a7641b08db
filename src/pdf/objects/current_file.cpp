// What a document knows about the file that it was opened from or last saved to.

#include "pdf/objects/document_core.h"

#include <sys/stat.h>

// A file that stat cannot reach gives an empty stamp. The time is held in nanoseconds: 2 s and 5
// ns become 2'000'000'005.
GFileStamp GFileStamp::Of(const GPathName &file)
{
    struct stat status;
    if (::stat(file.GetNativeString().c_str(), &status) != 0)
        return {};
    return {status.st_ino, static_cast<std::uint64_t>(status.st_size),
            status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

// Path and record change together, because HasSoundFile compares the stamp with the file at this
// path.
void GADocCore::SetSavedFile(const GPathName &target, GASavedFile saved)
{
    path = target;
    saved_ = std::move(saved);
}

bool GADocCore::HasSoundFile() const
{
    // Bytes already in memory suffice, whatever has happened on disk since.
    if (saved_)
        return saved_->bytes || GFileStamp::Of(path) == saved_->stamp;
    return file.Size() > 0 && !scanner;
}

const GBytes &GADocCore::GetCurrentFile()
{
    if (!saved_)
        return opened_;
    // Checked before the first read, since cached bytes would make HasSoundFile true without
    // looking at the disk.
    if (!HasSoundFile())
        throw GAExLowLevel(GError::CannotOpenDocument);
    if (!saved_->bytes)
        saved_->bytes = GBytes::OfFile(path);
    return *saved_->bytes;
}

std::uint64_t GADocCore::GetHeaderOffset()
{
    return GetCurrentFile().Size() == 0 ? 0 : FindHeader(GetCurrentFile().View());
}

const GAXRef &GADocCore::GetCurrentXRef()
{
    if (!saved_)
        return xref_;
    if (!saved_->xref) {
        // Offsets in the table count from the header, so whatever precedes it is cut off first.
        const GBytes bytes = GetCurrentFile().Part(GetHeaderOffset());
        saved_->xref = GAXRef::Read(bytes, bytes.Size());
    }
    return *saved_->xref;
}

GAObjectID GADocCore::GetIDInFile(std::uint32_t number) const
{
    // After a save, the table of IDs translates the number; one beyond its end has no ID in the
    // file.
    if (saved_)
        return number < saved_->ids.size() ? saved_->ids[number] : GAObjectID();
    const GAObjectID id{number, xref_.GetGeneration(number)};
    return xref_.Find(id) ? id : GAObjectID();
}

std::vector<GAObjectID> GADocCore::GetIDsInFile() const
{
    // Indexed by object number; element 0 stays empty.
    std::vector<GAObjectID> ids(GetMaxObjectNumber() + 1);
    for (std::uint32_t number = 1; number < ids.size(); ++number)
        ids[number] = GetIDInFile(number);
    return ids;
}
