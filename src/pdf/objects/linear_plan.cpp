/*
 * Prepares a document for linearizing and then decides the order of its objects. Preparation turns
 * the page tree into a list of indirect pages that no longer inherit anything. The planner then
 * records in one table, indexed by object number, which pages, thumbnails and catalog or trailer
 * entries reach each object. Afterwards it hands out places group by group. An object is placed
 * once, by the first step that accepts it, so the order of the steps decides where it lands, and
 * whatever is left goes to the end.
 */
#include "pdf/objects/linear_plan.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"
#include "pdf/objects/visit.h"

#include <algorithm>

// ---- Preparing the document

static GADict makeOwnObject(const GADoc &document, const GADict &dict)
{
    // The copy has a number of its own, so keys put on it later leave the source dictionary alone.
    // This matters when one page stands in the tree twice.
    GADict copy(document.AddIndirect(GADict()));
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries(dict); entries.Next(key, value);)
        copy.Put(key, CopyToDocument(value, document));
    return copy;
}

// Walks the page tree depth first, so pages are listed in reading order. Each node hands its
// inheritable values to its kids before the walk descends, and so a value at the root reaches the
// pages level by level.
static void pushDown(const GADoc &document, GADict node, int depth, GAVisitedSet &visited, std::vector<GADict> &pages,
                     std::size_t mostPages)
{
    if (depth > GLimits::Get().nesting)
        throw GASimpleException(GError::PageCountUnknown);
    GAArray kids = GetOrCreateArray(node, kNameKids);
    // Meeting the same array again means a loop or a branch used twice, and the walk gives up. An
    // empty array leads nowhere and may repeat.
    if (kids.GetCount() > 0 && !visited.Enter(kids))
        throw GASimpleException(GError::PageCountUnknown);
    for (int i = 0; i < kids.GetCount(); ++i) {
        if (!kids.Get(i).IsDict())
            continue;
        GADict kid = kids.GetDict(i);
        // Either sign is enough, so a node whose type is missing or wrong is still descended into
        // if it has kids.
        const bool isNode = kid.HasKey(kNameKids) || kid.Get(kNameType) == kNamePages;
        const bool isRepeated = !visited.Enter(kid);
        // A repeated page is tolerated and copied below, but a repeated node could multiply whole
        // branches or never end. The limit bounds the copies.
        if ((isNode && isRepeated) || pages.size() > mostPages)
            throw GASimpleException(GError::PageCountUnknown);
        if (isRepeated || !kid.IsIndirect()) {
            kid = makeOwnObject(document, kid);
            // The tree must point to the new object, or the list of pages and the tree would
            // disagree.
            kids.Put(i, kid);
        }
        // ReachCollector recognises a page by its type alone, so the type is made right here.
        kid.Put(kNameType, isNode ? kNamePages : kNamePage);
        // A value of the kid's own wins over the inherited one.
        for (const GNameAtom key : inheritablePageKeys)
            if (kid.Get(key).IsNull())
                kid.Put(key, CopyToDocument(node.Get(key), document));
        if (isNode)
            pushDown(document, kid, depth + 1, visited, pages, mostPages);
        else
            pages.push_back(kid);
    }
    // This waits until the loop is done, since each kid reads the values from the node.
    for (const GNameAtom key : inheritablePageKeys)
        node.Remove(key);
}

std::vector<GADict> PrepareForLinearizing(const GADoc &document)
{
    GADict catalog = document.GetRoot();
    // The planner looks objects up by number, so the catalog needs one.
    if (!catalog.IsIndirect()) {
        catalog = makeOwnObject(document, catalog);
        document.GetTrailer().Put(kNameRoot, catalog);
    }
    if (const GAObject outline = catalog.Get(kNameOutlines); outline.IsDict() && !outline.IsIndirect())
        catalog.Put(kNameOutlines, makeOwnObject(document, GADict(outline)));
    std::vector<GADict> pages;
    GAVisitedSet visited;
    // Taken before the walk adds objects. With a highest number of 50 and 100 repeats allowed, the
    // walk fails at the next kid once 151 pages are listed.
    const std::size_t mostPages = std::size_t(document.GetMaxObjectNumber()) + GLimits::Get().repeatedPages;
    pushDown(document, catalog.GetDict(kNamePages), 0, visited, pages, mostPages);
    return pages;
}

// ---- Placing the objects

namespace {
using Run = GALinearPlan::Run;

// Lists the indirect objects that a value reaches without entering another page, a page's parent or its thumbnail.
class ReachCollector : private GAVisitor
{
public:
    explicit ReachCollector(std::function<GAObject(const GAObject &)> getKept) : getKept_(std::move(getKept)) {}

    // Leaves the list empty for the next call, so one collector serves all roots.
    Run Collect(const GAObject &root)
    {
        Walk(root);
        return std::exchange(found_, {});
    }

private:
    static bool IsPage(const GAObject &value) { return value.IsDict() && GADict(value).Get(kNameType) == kNamePage; }

    // Without the stop at pages, a link to another page would pull in all that page uses. Parent
    // is cut only on a page, where it leads up into the tree; the same key elsewhere, as in a form
    // field, is followed.
    bool Enter(const GAObject &container, GNameAtom key, const GAObject &value) override
    {
        return !IsPage(value) && !((key == kNameParent || key == kNameThumb) && IsPage(container));
    }
    void Visit(const GAObject &value) override
    {
        // A direct value is written inside its holder and needs no place.
        if (value.IsIndirect())
            found_.push_back(value);
    }
    // Walking on through the object that is kept means that the plan names no duplicate.
    GAObject Substitute(const GAObject &value) const override { return getKept_(value); }

    std::function<GAObject(const GAObject &)> getKept_;
    Run found_;
};

class LinearPlanner
{
public:
    LinearPlanner(const GADoc &document, std::span<const GADict> pages, std::function<GAObject(const GAObject &)> getKept)
        : document_(document), catalog_(document.GetRoot()), pages_(pages), collector_(std::move(getKept)),
          uses_(document.GetMaxObjectNumber() + 1)
    {
    }
    GALinearPlan Plan(std::span<const GAObject> objects);

private:
    // Who uses one object, and whether it has its place.
    struct Use
    {
        int pages = 0;
        // Points into pages_. It tells, while a page's thumbnail is looked at, whether the page
        // itself has reached the object.
        const GADict *lastPage = nullptr;
        int thumbnails = 0;
        bool byOutline = false;
        bool forOpening = false;
        bool byOthers = false;
        bool isPlaced = false;

        // It lies with the first page or among the shared objects, so that hint tables can refer to it.
        bool hasIdentifier = false;
    };

    Use &UseOf(const GAObject &object) { return uses_[object.GetObjectNumber()]; }
    void FindUses();
    void NoteUses(const GADict &dict, bool isTrailer);
    Run Place(const Run &candidates, const std::function<bool(const Use &)> &fits);
    GALinearPlan::Group PlaceInRest(const GAObject &root);
    std::vector<GAObject> FindShared(const Run &used);
    void PlacePages();
    void PlaceOutline();
    void PlaceThumbnails();
    void PlaceEmbeddedFiles(std::span<const GAObject> objects);
    void PlaceDocumentGroups();

    GADoc document_;
    GADict catalog_;
    std::span<const GADict> pages_;
    ReachCollector collector_;
    // Indexed by object number and sized on construction, so the document must gain no objects
    // while it is being planned.
    std::vector<Use> uses_;
    std::vector<Run> usedByPages_;
    std::vector<Run> usedByThumbnails_;
    GALinearPlan plan_;
};
} // namespace

static void appendRun(Run &target, const Run &run)
{
    target.insert(target.end(), run.begin(), run.end());
}

static constexpr auto anyUse = [](const auto &) { return true; };

GALinearPlan LinearPlanner::Plan(std::span<const GAObject> objects)
{
    FindUses();
    const Run all(objects.begin(), objects.end());
    // The catalog comes first whatever else uses it.
    plan_.opening = Place({catalog_}, anyUse);
    // Objects that the outline uses too are held back, so that PlaceOutline can keep them together
    // with the rest of the outline.
    appendRun(plan_.opening, Place(all, [](const Use &use) { return use.forOpening && !use.byOutline; }));
    PlacePages();
    PlaceThumbnails();
    PlaceEmbeddedFiles(objects);
    PlaceDocumentGroups();
    appendRun(plan_.rest, Place(all, anyUse));
    // The plan is moved out, so a planner serves for one call.
    return std::move(plan_);
}

void LinearPlanner::FindUses()
{
    for (const GADict &page : pages_) {
        for (const GAObject &object : usedByPages_.emplace_back(collector_.Collect(page))) {
            ++UseOf(object).pages;
            UseOf(object).lastPage = &page;
        }
        Run &thumbnail = usedByThumbnails_.emplace_back(collector_.Collect(page.Get(kNameThumb)));
        // What the page itself uses, too, lies with the page.
        std::erase_if(thumbnail, [&](const GAObject &object) { return UseOf(object).lastPage == &page; });
        for (const GAObject &object : thumbnail)
            ++UseOf(object).thumbnails;
    }
    NoteUses(document_.GetTrailer(), true);
    NoteUses(catalog_, false);
    // A page dictionary belongs to its own page, whatever else refers to it.
    for (const GADict &page : pages_)
        UseOf(page) = {.pages = 1};
}

// Marks what each entry reaches according to its key: Outlines sets byOutline, AcroForm sets
// forOpening, Names sets byOthers. An object reached from several entries carries several flags.
void LinearPlanner::NoteUses(const GADict &dict, bool isTrailer)
{
    constexpr GNameAtom openingKeys[] = {kNameViewerPreferences, kNamePageMode, kNameThreads,
                                         kNameOpenAction,        kNameAcroForm, kNameEncrypt};
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries(dict); entries.Next(key, value);) {
        // The catalog is noted key by key in a call of its own. Followed from here, all of it
        // would count as used by others.
        if (isTrailer && key == kNameRoot)
            continue;
        bool Use::*flag = &Use::byOthers;
        if (key == kNameOutlines)
            flag = &Use::byOutline;
        else if (std::ranges::count(openingKeys, key) > 0)
            flag = &Use::forOpening;
        for (const GAObject &object : collector_.Collect(value))
            UseOf(object).*flag = true;
    }
}

// Returns the candidates that fit and had no place yet.
Run LinearPlanner::Place(const Run &candidates, const std::function<bool(const Use &)> &fits)
{
    Run placed;
    for (const GAObject &object : candidates) {
        if (Use &use = UseOf(object); !use.isPlaced && fits(use)) {
            // Set at once, so a candidate listed twice is placed once.
            use.isPlaced = true;
            placed.push_back(object);
        }
    }
    return placed;
}

// Finds nothing until PlacePages has given out the identifiers.
std::vector<GAObject> LinearPlanner::FindShared(const Run &used)
{
    std::vector<GAObject> shared;
    std::ranges::copy_if(used, std::back_inserter(shared),
                         [this](const GAObject &object) { return UseOf(object).hasIdentifier; });
    return shared;
}

void LinearPlanner::PlacePages()
{
    plan_.pages.resize(pages_.size());
    // The first page also takes what other pages share with it, so that it can be shown from its
    // own run.
    plan_.pages[0].objects = Place(usedByPages_[0], [](const Use &use) { return !use.byOutline; });
    // The outline may join the first page's run, so it is placed before identifiers are given to
    // that run.
    PlaceOutline();
    for (std::size_t i = 1; i < pages_.size(); ++i) {
        // Only what belongs to this page alone. An object that the catalog or another page's
        // thumbnail uses as well is left for a later step.
        plan_.pages[i].objects =
            Place(usedByPages_[i], [](const Use &use) { return use.pages == 1 && !use.byOthers && use.thumbnails == 0; });
        // A font used by the third and sixth pages is placed here at the third and skipped at the
        // sixth. Had the first page used it, it would already lie there.
        appendRun(plan_.shared, Place(usedByPages_[i], [](const Use &use) { return use.pages > 1; }));
    }
    // These are the two runs that the hint tables number. Marking an object outside them would
    // make the lookup of its identifier fail.
    for (const Run *run : {&plan_.pages[0].objects, &plan_.shared})
        for (const GAObject &object : *run)
            UseOf(object).hasIdentifier = true;
    for (std::size_t i = 1; i < pages_.size(); ++i)
        plan_.pages[i].shared = FindShared(usedByPages_[i]);
}

void LinearPlanner::PlaceOutline()
{
    const Run outline = Place(collector_.Collect(catalog_.Get(kNameOutlines)), [](const Use &use) { return use.byOutline; });
    if (outline.empty())
        return;
    // A document that opens with its outline shown needs it at once. Either way the outline stays
    // in one piece, as its hint table gives just a start and a length.
    appendRun(catalog_.Get(kNamePageMode) == kNameUseOutlines ? plan_.pages[0].objects : plan_.rest, outline);
    plan_.groups.push_back({{outline, {}}, "O"});
}

void LinearPlanner::PlaceThumbnails()
{
    // A page without a thumbnail adds an empty run, which keeps the list in step with the pages.
    // Each run goes to the rest as a whole, so its objects stay adjacent.
    for (const Run &used : usedByThumbnails_)
        appendRun(plan_.rest, plan_.thumbnails.emplace_back(Place(used, [](const Use &use) { return use.thumbnails == 1; })));
    // What the first loop left is used by several thumbnails and has no place among the pages.
    for (const Run &used : usedByThumbnails_)
        appendRun(plan_.sharedThumbnails, Place(used, anyUse));
    appendRun(plan_.rest, plan_.sharedThumbnails);
}

// The run holds what no earlier step has placed. Objects of the first page or the shared run are
// listed by reference, and those placed elsewhere appear in neither list.
GALinearPlan::Group LinearPlanner::PlaceInRest(const GAObject &root)
{
    const Run used = collector_.Collect(root);
    const GALinearPlan::Group group{Place(used, anyUse), FindShared(used)};
    appendRun(plan_.rest, group.objects);
    return group;
}

// Returns the streams of a file specification: those in EF, and those in the lists of names and streams in RF.
static std::vector<GAObject> findEmbeddedStreams(const GADict &specification)
{
    std::vector<GAObject> streams;
    for (const GNameAtom holder : {kNameEF, kNameRF}) {
        GNameAtom key;
        GAObject value;
        for (GADictIterator entries(specification.FindDict(holder).value_or(GADict())); entries.Next(key, value);) {
            streams.push_back(value);
            appendRun(streams, GetElements(value));
        }
    }
    // The lists in RF alternate names with streams, and this drops the names.
    std::erase_if(streams, [](const GAObject &value) { return value.GetType() != GAType::Stream; });
    return streams;
}

void LinearPlanner::PlaceEmbeddedFiles(std::span<const GAObject> objects)
{
    for (const GAObject &object : objects) {
        if (!object.IsDict() || GADict(object).Get(kNameType) != kNameFilespec)
            continue;
        // Streams that bring no new objects get no entry, so each listed file has a first object
        // for the hint table to name.
        for (const GAObject &stream : findEmbeddedStreams(GADict(object)))
            if (GALinearPlan::Group group = PlaceInRest(stream); !group.objects.empty())
                plan_.embeddedFiles.push_back(std::move(group));
    }
}

void LinearPlanner::PlaceDocumentGroups()
{
    const GADict names = catalog_.FindDict(kNameNames).value_or(GADict());
    const struct
    {
        std::string_view key;
        GAObject root;
        bool listsShared;
    } rows[] = {
        {"A", catalog_.Get(kNameThreads), false},    {"E", (names.HasKey(kNameDests) ? names : catalog_).Get(kNameDests), false},
        {"L", catalog_.Get(kNamePageLabels), false}, {"I", document_.GetTrailer().Get(kNameInfo), false},
        {"V", catalog_.Get(kNameAcroForm), true},    {"C", catalog_.Get(kNameStructTreeRoot), true},
        {"R", names.Get(kNameRenditions), true},
    };
    // Earlier rows win: an object that both the destinations and the structure tree reach goes to
    // the destinations.
    for (const auto &[key, root, listsShared] : rows) {
        const GALinearPlan::Group group = PlaceInRest(root);
        // A group without objects of its own is still worth a table if that table can list the
        // shared objects it uses.
        if (!group.objects.empty() || (listsShared && !group.shared.empty()))
            plan_.groups.push_back({group, key, listsShared});
    }
}

GALinearPlan MakeLinearPlan(const GADoc &document, std::span<const GADict> pages, std::span<const GAObject> objects,
                            std::function<GAObject(const GAObject &)> getKept)
{
    return LinearPlanner(document, pages, std::move(getKept)).Plan(objects);
}
