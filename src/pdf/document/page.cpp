#include "pdf/document/page.h"

#include "pdf/document/document.h"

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

// An article is a ring of beads; its thread names the first one.
static void takeOutOfRing(const GADict &bead)
{
    auto before = bead.FindDict(kNameV), after = bead.FindDict(kNameN), thread = bead.FindDict(kNameT);
    if (!before || !after)
        return;
    if (thread && thread->Get(kNameF).IsSame(bead))
        thread->Put(kNameF, after->IsSame(bead) ? GAObject() : *after);
    before->Put(kNameN, *after);
    after->Put(kNameV, *before);
}

void GOPage::RemoveFromThreads()
{
    const auto beads = dictionary_.FindArray(kNameB);
    for (int i = 0; beads && i < beads->GetCount(); ++i)
        if (const GAObject bead = beads->Get(i); bead.IsDict())
            takeOutOfRing(GADict(bead));
    dictionary_.Remove(kNameB);
}
