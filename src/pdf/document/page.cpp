#include "pdf/document/page.h"

#include "pdf/document/document.h"
#include "pdf/objects/containers.h"

static GNameAtom keyOf(GOBox box)
{
    constexpr GNameAtom keys[] = {{}, kNameMediaBox, kNameCropBox, kNameArtBox, kNameTrimBox, kNameBleedBox};
    return keys[static_cast<int>(box)];
}

int GOPage::GetIndex() const
{
    return document_->GetPageIndex(dictionary_);
}

GAObject GOPage::GetInherited(GNameAtom key) const
{
    const int index = GetIndex();
    return index < 0 ? dictionary_.Get(key) : document_->GetInherited(index, key);
}

bool GOPage::HasBox(GOBox box) const
{
    const bool isInherited = box == GOBox::Media || box == GOBox::Crop;
    return (isInherited ? GetInherited(keyOf(box)) : dictionary_.Get(keyOf(box))).IsArray();
}

GRect GOPage::GetBox(GOBox box) const
{
    if (HasBox(box))
        return GAArray(GetInherited(keyOf(box))).GetRect();
    if (box == GOBox::Media)
        return {0, 0, 612, 792}; // what every reader takes
    return GetBox(box == GOBox::Crop ? GOBox::Media : GOBox::Crop);
}

void GOPage::SetBox(GOBox box, const GRect &rect)
{
    GAArray corners;
    corners.SetRect(rect);
    dictionary_.Put(keyOf(box), corners);
}

void GOPage::RemoveBox(GOBox box)
{
    if (box == GOBox::Media)
        return;
    if (box == GOBox::Crop)
        document_->PushDownPageAttributes(); // or an inherited one would take its place
    dictionary_.Remove(keyOf(box));
}

static int normalised(std::int64_t degrees)
{
    return static_cast<int>((degrees % 360 + 360) % 360);
}

int GOPage::GetRotate() const
{
    const GAObject rotate = GetInherited(kNameRotate);
    return rotate.GetType() == GAType::Number ? normalised(rotate.GetInteger64()) : 0;
}

void GOPage::SetRotate(int degrees)
{
    if (normalised(degrees) != GetRotate())
        dictionary_.Put(kNameRotate, normalised(degrees));
}

std::vector<GAStream> GOPage::GetContentStreams() const
{
    std::vector<GAStream> streams;
    const GAObject contents = dictionary_.Get(kNameContents);
    if (contents.GetType() == GAType::Stream)
        streams.emplace_back(contents);
    for (int i = 0; contents.IsArray() && i < GAArray(contents).GetCount(); ++i)
        if (const GAObject part = GAArray(contents).Get(i); part.GetType() == GAType::Stream)
            streams.emplace_back(part);
    return streams;
}

// An article is a ring of beads. Its thread names the first one, and only that one must name the thread.
static void takeOutOfRing(const GADict &bead, const GADict &catalog)
{
    auto before = bead.FindDict(kNameV);
    auto after = bead.FindDict(kNameN);
    auto thread = bead.FindDict(kNameT);
    const bool isAlone = !after || after->IsSame(bead);
    if (thread && isAlone) {
        if (auto threads = catalog.FindArray(kNameThreads))
            threads->RemoveObject(*thread);
    } else if (thread && thread->Get(kNameF).IsSame(bead)) {
        thread->Put(kNameF, *after);
        after->Put(kNameT, *thread);
    }
    if (before && !isAlone) {
        before->Put(kNameN, *after);
        after->Put(kNameV, *before);
    }
}

void GOPage::RemoveFromThreads()
{
    for (const GADict &bead : GetDicts(dictionary_.Get(kNameB)))
        takeOutOfRing(bead, document_->GetGADoc().GetRoot());
    dictionary_.Remove(kNameB);
}
