/*
 * Reads and changes what a page's dictionary holds: boxes, rotation, contents, transparency group,
 * annotations and article beads. Entries that a page may inherit are searched for in the page
 * first and then in its ancestors. An alternative crop box or alternative contents are installed
 * through a view mode, which sets the page's own entries aside, and the getters here go on
 * returning the own ones. Changes to boxes, rotation, contents and group are made within an
 * AnnouncedPageChange, so listeners hear of them before and after. The methods for annotations and
 * beads send no such messages themselves.
 */
#include "pdf/document/page.h"

#include "pdf/document/document.h"
#include "pdf/document/errors.h"
#include "pdf/document/view_mode.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"
#include "pdf/objects/filter.h"

#include <cmath>
#include <numbers>

static GNameAtom keyOf(GOBox box)
{
    // The keys must stand in the order of the GOBox values, with an unused place at index 0. A
    // value outside the range is treated as the media box.
    constexpr GNameAtom keys[] = {{}, kNameMediaBox, kNameCropBox, kNameArtBox, kNameTrimBox, kNameBleedBox};
    return box >= GOBox::Media && box <= GOBox::Bleed ? keys[static_cast<int>(box)] : kNameMediaBox;
}

int GOPage::GetIndex() const
{
    return document_->GetPageIndex(dictionary_);
}

// The entries are listed in the order in which Install takes their replacements, first the
// contents and then the resources.
static GOViewMode getContentsMode(const GADict &page)
{
    return {page, kNameUsingAltContents, {kNameContents, kNameResources}};
}

static GOViewMode getCropBoxMode(const GADict &page)
{
    return {page, kNameUsingAltCropBox, {kNameCropBox}};
}

namespace {
// Sends the two messages around a change, the second one even when the change fails.
class AnnouncedPageChange
{
public:
    // The index is read once, so both messages name the same one whatever the change does.
    explicit AnnouncedPageChange(const GOPage &page) : events_(page.GetDocument().GetEvents()), index_(page.GetIndex())
    {
        events_.Send({GODocEvent::PageWillChange, index_});
    }
    ~AnnouncedPageChange() { events_.Send({GODocEvent::PageDidChange, index_}); }
    AnnouncedPageChange(const AnnouncedPageChange &) = delete;
    AnnouncedPageChange &operator=(const AnnouncedPageChange &) = delete;

private:
    GODocSignal &events_;
    const int index_;
};
} // namespace

// A value of the wrong type counts as missing, in the page as well as in an ancestor, and the
// search goes on. The result is null when there is none.
GAObject GOPage::FindInherited(GNameAtom key, GAType type) const
{
    if (const GAObject own = dictionary_.Get(key); own.GetType() == type)
        return own;
    for (const GADict &node : document_->GetAncestors(dictionary_))
        if (const GAObject value = node.Get(key); value.GetType() == type)
            return value;
    return {};
}

// ---- Boxes and rotation

GAObject GOPage::FindBox(GOBox box) const
{
    // With an alternative installed, the page's entry holds that one, so the own box is taken from
    // the mode.
    if (const GOViewMode mode = getCropBoxMode(dictionary_); box == GOBox::Crop && mode.IsActive())
        return mode.GetOwnEntries().Get(kNameCropBox);
    // The art, trim and bleed boxes can't be inherited in PDF.
    const bool isInherited = box == GOBox::Media || box == GOBox::Crop;
    return isInherited ? FindInherited(keyOf(box), GAType::Array) : dictionary_.Get(keyOf(box));
}

bool GOPage::HasBox(GOBox box) const
{
    return FindBox(box).IsArray();
}

// A missing box falls back step by step: trim, art and bleed to the crop box, that to the media
// box, and that to letter size.
GRect GOPage::GetBox(GOBox box, bool clip) const
{
    // Readers use this size when the media box is missing.
    constexpr GRect letter{0, 0, 612, 792};
    GRect rect = letter;
    if (const GAObject corners = FindBox(box); corners.IsArray()) {
        std::vector<double> numbers = GetNumbers(corners);
        // Makes exactly four numbers of a damaged array: missing ones become 0 and surplus ones
        // are dropped.
        numbers.resize(4);
        rect = MakeNumberArray(numbers).GetRect();
    } else if (box != GOBox::Media) {
        rect = GetBox(box == GOBox::Crop ? GOBox::Media : GOBox::Crop);
    }
    if (clip && box != GOBox::Media)
        rect.Intersect(GetBox(GOBox::Media));
    return rect;
}

static GAArray makeBoxCorners(const GRect &rect)
{
    GAArray corners;
    corners.SetRect(rect);
    return corners;
}

void GOPage::SetBox(GOBox box, const GRect &rect)
{
    const AnnouncedPageChange change(*this);
    dictionary_.Put(keyOf(box), makeBoxCorners(rect));
}

void GOPage::RemoveBox(GOBox box)
{
    // A page needs its media box. An unknown box value maps to the same key and is ignored too.
    if (keyOf(box) == kNameMediaBox)
        return;
    const AnnouncedPageChange change(*this);
    // Otherwise the page would now inherit a crop box.
    if (box == GOBox::Crop)
        document_->PushDownPageAttributes();
    dictionary_.Remove(keyOf(box));
}

// The remainder keeps the sign in C++, hence the added turn: -90 gives 270, 450 gives 90 and 720
// gives 0.
static int normalised(std::int64_t degrees)
{
    return static_cast<int>((degrees % 360 + 360) % 360);
}

int GOPage::GetRotate() const
{
    const GAObject rotate = FindInherited(kNameRotate, GAType::Number);
    return rotate.IsNull() ? 0 : normalised(rotate.GetInteger64());
}

void GOPage::SetRotate(int degrees)
{
    // The comparison includes an inherited rotation. A page that inherits 90 gets its own entry
    // for 0, but none for 90, and then no messages are sent either.
    if (normalised(degrees) == GetRotate())
        return;
    const AnnouncedPageChange change(*this);
    dictionary_.Put(kNameRotate, normalised(degrees));
}

// Moves the corner that becomes the lower left one to the origin and then turns the page
// clockwise. At 90 degrees the sine is -1 and the cosine 0, so a point (x, y) measured from that
// corner goes to (y, -x).
GMatrix GOPage::GetPageMatrix(GOBox box) const
{
    constexpr int lowerLeft = 1;
    const int degrees = GetRotate();
    const GPoint corner = GetBox(box, true).AnchorPoint(lowerLeft, degrees);
    // The sine and cosine of a quarter turn come out slightly off 0 or 1 in floating point.
    // Rounding makes them exact, and other angles keep their values.
    const auto exactly = [degrees](double value) { return degrees % 90 == 0 ? std::round(value) : value; };
    const double sine = exactly(std::sin(-degrees * std::numbers::pi / 180));
    const double cosine = exactly(std::cos(-degrees * std::numbers::pi / 180));
    return GMatrix{1, 0, 0, 1, -corner.x, -corner.y}.Then({cosine, sine, -sine, cosine, 0, 0});
}

void GOPage::SetAlternativeCropBox(const GRect &rect)
{
    const AnnouncedPageChange change(*this);
    const GAViewChange viewChange(document_->GetGADoc());
    // If an alternative is installed already, the own box has been set aside before. Saving the
    // box again is then neither needed nor done.
    GOViewMode mode = getCropBoxMode(dictionary_);
    // Saves an inherited box in the page itself, from which it is restored.
    if (!mode.IsActive() && HasBox(GOBox::Crop))
        dictionary_.Put(kNameCropBox, makeBoxCorners(GetBox(GOBox::Crop)));
    mode.Install({makeBoxCorners(rect)});
}

void GOPage::RestoreCropBox()
{
    const AnnouncedPageChange change(*this);
    getCropBoxMode(dictionary_).Restore();
}

// ---- Contents

std::vector<GADict> GOPage::GetResourceChain() const
{
    // The first element stands for the page itself, even when it has no resources and the
    // dictionary is empty. Ancestors appear only if they have some.
    std::vector<GADict> chain{getContentsMode(dictionary_).GetOwnEntries().FindDict(kNameResources).value_or(GADict())};
    for (const GADict &node : document_->GetAncestors(dictionary_))
        if (const auto resources = node.FindDict(kNameResources))
            chain.push_back(*resources);
    return chain;
}

std::vector<GAStream> GOPage::GetContentStreams() const
{
    const GAObject contents = getContentsMode(dictionary_).GetOwnEntries().Get(kNameContents);
    std::vector<GAStream> streams;
    // The contents may be one stream or a list of them. Anything else, including a missing entry,
    // gives no streams.
    for (const GAObject &part : contents.IsArray() ? GetElements(contents) : std::vector{contents})
        if (part.GetType() == GAType::Stream)
            streams.emplace_back(part);
    return streams;
}

void GOPage::SetAlternativeContents(std::string contents, const GADict &resources)
{
    const AnnouncedPageChange change(*this);
    const GADoc &document = document_->GetGADoc();
    const GAViewChange viewChange(document);
    GOViewMode mode = getContentsMode(dictionary_);
    // Inherited resources are saved too. Pushing attributes down would skip this page and lose them.
    if (!mode.IsActive() && !dictionary_.HasKey(kNameResources))
        dictionary_.Put(kNameResources, CopyToDocument(FindInherited(kNameResources, GAType::Dict), document));
    // Stays null for empty contents, so no empty stream is made.
    GAObject stream;
    if (!contents.empty())
        stream = GAStream(document, GADict(), GBytes(std::move(contents)), std::array{GAFilter()});
    mode.Install({stream, resources});
}

void GOPage::RestoreContents()
{
    const AnnouncedPageChange change(*this);
    getContentsMode(dictionary_).Restore();
}

void GOPage::SetGroupEntry(GNameAtom key, const GAObject &value)
{
    document_->CheckPermission(GAPermission::Change);
    // Clearing an entry of a group that doesn't exist is no change. Going on would create a group
    // just for that.
    if (value.IsNull() && !GetGroup())
        return;
    const AnnouncedPageChange change(*this);
    try {
        // The value is copied before a group is created, so a failure here doesn't leave the page
        // with a new, empty group.
        const GAObject copy = CopyToDocument(value, document_->GetGADoc());
        if (!GetGroup())
            dictionary_.Put(kNameGroup, document_->GetGADoc().AddIndirect(GADict{{kNameS, kNameTransparency}}));
        // Asked for again, since the group may have been made just above.
        GetGroup()->Put(key, copy);
    } catch (const GAException &) { // only a colour space has parts that can be unreadable
        throw GOSimpleException(GError::CannotSetBlendSpace);
    }
}

void GOPage::RemoveGroup()
{
    document_->CheckPermission(GAPermission::Change);
    const AnnouncedPageChange change(*this);
    dictionary_.Remove(kNameGroup);
}

// ---- Annotations and articles

std::vector<GOAnnotation> GOPage::GetAnnotations() const
{
    std::vector<GOAnnotation> annotations;
    for (const GADict &annotation : GetDicts(dictionary_.Get(kNameAnnots)))
        annotations.emplace_back(*document_, annotation, dictionary_);
    return annotations;
}

void GOPage::CheckPermissionFor(const GOAnnotation &annotation) const
{
    // Text notes need only the right to annotate, and other annotations the right to change the
    // document.
    document_->CheckPermission(annotation.GetSubtype() == GOAnnotation::Subtype::Text ? GAPermission::Annotate
                                                                                      : GAPermission::Change);
}

void GOPage::AddAnnotation(GOAnnotation &annotation)
{
    CheckPermissionFor(annotation);
    GetOrCreateArray(dictionary_, kNameAnnots, GAPlacement::Indirect).Append(annotation.GetDictionary());
    annotation.SetPage(dictionary_);
}

bool GOPage::RemoveAnnotation(const GOAnnotation &annotation)
{
    CheckPermissionFor(annotation);
    auto list = dictionary_.FindArray(kNameAnnots);
    // An annotation that isn't in the page's list changes nothing and gives false.
    if (!list || !list->RemoveObject(annotation.GetDictionary()))
        return false;
    if (list->GetCount() == 0)
        dictionary_.Remove(kNameAnnots);
    return true;
}

// An article is a ring of beads. Its thread names the first one, and only that one must name the thread.
static void takeOutOfRing(const GADict &bead, const GADict &catalog)
{
    auto before = bead.FindDict(kNameV);
    auto after = bead.FindDict(kNameN);
    auto thread = bead.FindDict(kNameT);
    // A bead whose next one is missing or is itself is the last of its article.
    const bool isAlone = !after || after->IsSame(bead);
    if (thread && isAlone) {
        // An article without beads has nothing to show, so its thread leaves the catalog.
        if (auto threads = catalog.FindArray(kNameThreads))
            threads->RemoveObject(*thread);
    } else if (thread && thread->Get(kNameF).IsSame(bead)) {
        // The next bead becomes the first one and so has to name the thread. In a ring of A, B and
        // C, removing A makes B the first.
        thread->Put(kNameF, *after);
        after->Put(kNameT, *thread);
    }
    // Closes the gap. In a ring of A and B, removing A links B to itself in both directions, which
    // the test above recognises as alone when B goes too.
    if (before && !isAlone) {
        before->Put(kNameN, *after);
        after->Put(kNameV, *before);
    }
}

void GOPage::RemoveFromThreads()
{
    // The rings are mended after each bead, so several beads of one article may lie on this page.
    for (const GADict &bead : GetDicts(dictionary_.Get(kNameB)))
        takeOutOfRing(bead, document_->GetGADoc().GetRoot());
    dictionary_.Remove(kNameB);
}
