#include "pdf/document/page_copy.h"

#include "pdf/document/document.h"
#include "pdf/document/form_copy.h"
#include "pdf/document/layer_copy.h"
#include "pdf/document/page_tree.h"
#include "pdf/document/resource_use.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace {
// Stops the copy at everything that belongs to other pages or to the whole document.
class PageCloneStrategy : public GACloneStrategy
{
public:
    PageCloneStrategy(GODocument &source, const GADoc &target, GOUsedNames usedNames)
        : GACloneStrategy(target), source_(source), target_(target), usedNames_(std::move(usedNames)),
          hasLayers_(source.GetGADoc().GetRoot().FindDict(kNameOCProperties).has_value())
    {
    }

    // Call it for each page before anything of them is copied: other fields and annotations are left out.
    void AdmitEntries(const GADict &page)
    {
        for (const GADict &annotation : GetDicts(page.Get(kNameAnnots))) {
            std::optional<GADict> field = annotation;
            while (field && field->IsIndirect() && admittedEntries_.insert(field->GetObjectNumber()).second)
                field = field->FindDict(kNameParent);
        }
    }

private:
    GACopy Decide(GNameAtom key, const GAObject &value) override
    {
        if (key == kNameResources && usedNames_.contains(value.GetIdentity()))
            return GACopy::Replace;
        // A form field leads to its widgets on all pages. The copied ones are listed later.
        if (key == kNameKids && IsFieldList(value))
            return GACopy::Replace;
        // The elements of a document's structure lead to all its other pages.
        if ((key == kNameSD && IsDestination(value)) || key == kNameStructTreeRoot)
            return GACopy::Skip;
        // In printed matter with a record for each recipient, those of all others hang here.
        if (key == kNameDParts)
            return GACopy::Skip;
        // Programs that take pages out of a file leave its list of layers behind, and everything is shown. Beside the layers of
        // another file, what belongs to an unlisted one would be hidden.
        if (!hasLayers_ && key == kNameType && (value == kNameOCG || value == kNameOCMD))
            return GACopy::Skip;
        const bool isForeign =
            value.IsIndirect() && value.IsDict() && (IsForeign(GADict(value)) || IsForeignEntry(GADict(value)));
        return isForeign ? GACopy::Skip : GACopy::Deep;
    }

    // Copies a resource dictionary with only what the copied pages use of it, and the list of a field's widgets empty.
    GAObject Replace(GNameAtom key, const GAObject &value) override
    {
        if (key == kNameKids)
            return value.IsIndirect() ? target_.AddIndirect(GAArray()) : GAArray();
        const GADict resources(value);
        GADict copy;
        GNameAtom category;
        GAObject list;
        for (GADictIterator categories(resources); categories.Next(category, list);)
            copy.Put(category, list.IsDict() ? CloneUsed(GADict(list), usedNames_.at(value.GetIdentity())) : Clone(list));
        return value.IsIndirect() ? target_.AddIndirect(copy) : copy;
    }

    GAObject CloneUsed(const GADict &list, const std::unordered_set<GNameAtom> &names)
    {
        GADict copy;
        for (const GNameAtom name : names)
            if (list.HasKey(name))
                copy.Put(name, CloneEntry({}, list.Get(name)));
        return copy.GetCount() > 0 ? copy : GAObject();
    }

    bool IsForeign(const GADict &dict) const
    {
        const GAObject type = dict.Get(kNameType);
        for (const GNameAtom foreign : {kNamePage, kNamePages, kNameCatalog, kNameStructElem, kNameStructTreeRoot})
            if (type == foreign)
                return true;
        return type.IsNull() && source_.GetPageIndex(dict) >= 0;
    }

    // A button leads to the fields that it resets, sends or hides, and a comment to the one that it answers. Those of other pages
    // hold what somebody else has written.
    bool IsForeignEntry(const GADict &dict) const
    {
        const bool isNamedInTree = FindString(dict, kNameT) && (dict.HasKey(kNameKids) || dict.HasKey(kNameParent));
        const bool isAnnotation = dict.HasKey(kNameSubtype) && dict.HasKey(kNameRect);
        const bool isField = isNamedInTree || FindName(dict, kNameFT); // A page may have a font that it calls "FT".
        return (isField || isAnnotation) && !admittedEntries_.contains(dict.GetObjectNumber());
    }

    // A resource may have the same name as the key of a destination.
    static bool IsDestination(const GAObject &value) { return value.IsArray() && GAArray(value).Get(0).IsDict(); }

    static bool IsFieldList(const GAObject &kids)
    {
        const GAObject first = kids.IsArray() ? GAArray(kids).Get(0) : GAObject();
        return first.IsDict() && GADict(first).HasKey(kNameParent);
    }

    GODocument &source_;
    GADoc target_;
    const GOUsedNames usedNames_;
    bool hasLayers_;
    std::unordered_set<std::uint32_t> admittedEntries_;
};

class PageCopier
{
public:
    PageCopier(GODocument &source, GODocument &target, GOUsedNames usedNames)
        : source_(source), target_(target), strategy_(source, target.GetGADoc(), std::move(usedNames))
    {
    }
    void Run(int first, int count, int index);

private:
    int FindSourcePage(int index) const;
    void FillPage(int index, GADict copy);
    GAObject CopyInherited(GNameAtom key, const GAObject &value);
    void FollowAnnotations(const GADict &page);
    void ListInField(GADict widget);
    void FollowTriggers(const GADict &holder);
    void FollowActions(const GAObject &first);
    void ResolveDestination(GADict holder, GNameAtom key);
    GAObject FindPageCopy(const GAObject &page);

    GODocument &source_;
    GODocument &target_;
    PageCloneStrategy strategy_;
    // The copied pages; the first one had this index in the source, and has `place_` in the target.
    int first_ = 0;
    int place_ = 0;
    std::vector<GADict> copies_;
    // The copies of dictionaries that pages inherit, by the identity of their source.
    std::unordered_map<const void *, GAObject> inherited_;
    // The widgets and fields that are already entered in their parent's Kids.
    std::unordered_set<std::uint32_t> listed_;
    GAVisitedSet followedActions_;
};
} // namespace

void PageCopier::Run(int first, int count, int index)
{
    CopyLayers(source_.GetGADoc(), target_.GetGADoc(), strategy_);
    first_ = first;
    place_ = index;
    for (int i = 0; i < count; ++i)
        strategy_.AdmitEntries(source_.GetPage(first + i).GetDictionary());
    for (int i = 0; i < count; ++i) {
        copies_.push_back(target_.InsertPage(index + i, {}).GetDictionary());
        strategy_.RecordCopy(source_.GetPage(FindSourcePage(first + i)).GetDictionary(), copies_.back());
    }
    for (int i = 0; i < count; ++i)
        FillPage(FindSourcePage(first + i), copies_[i]);
    for (const GADict &copy : copies_)
        FollowAnnotations(copy);
    // A damaged form matters only to pages that have fields.
    if (!listed_.empty())
        CopyForm(source_, target_, index, count, strategy_);
    for (int i = 0; i < count && source_.HasPageLabels(); ++i)
        target_.SetPageLabel(index + i, source_.GetPageLabel(first + i));
}

// Within one document, the copies push the pages behind them back.
int PageCopier::FindSourcePage(int index) const
{
    const bool isPushed = source_.GetGADoc() == target_.GetGADoc() && index >= place_;
    return isPushed ? index + static_cast<int>(copies_.size()) : index;
}

void PageCopier::FillPage(int index, GADict copy)
{
    const GADict page = source_.GetPage(index).GetDictionary();
    GNameAtom key;
    // The copy has a Parent and a Type already; a damaged page may state another Type. B leads through the beads of an article
    // to other pages.
    for (GADictIterator keys(page); keys.NextKey(key);)
        if (!(key == kNameParent) && !(key == kNameType) && !(key == kNameB))
            copy.Put(key, strategy_.CloneEntry(key, page.Get(key)));
    for (const GNameAtom inherited : inheritablePageKeys)
        if (page.Get(inherited).IsNull())
            copy.Put(inherited, CopyInherited(inherited, source_.GetInherited(index, inherited)));
    if (!copy.FindArray(kNameMediaBox))
        GOPage(target_, copy).SetBox(GOBox::Media, source_.GetPage(index).GetBox(GOBox::Media));
}

// A dictionary inside a node of the page tree becomes an object of its own, which all the pages below the node share.
GAObject PageCopier::CopyInherited(GNameAtom key, const GAObject &value)
{
    if (!value.IsDict() || value.IsIndirect())
        return strategy_.CloneEntry(key, value);
    const auto [place, isNew] = inherited_.try_emplace(value.GetIdentity());
    if (isNew)
        place->second = target_.GetGADoc().AddIndirect(strategy_.CloneEntry(key, value));
    return place->second;
}

void PageCopier::FollowAnnotations(const GADict &page)
{
    FollowTriggers(page);
    const auto annotations = page.FindArray(kNameAnnots);
    for (int i = 0; annotations && i < annotations->GetCount(); ++i) {
        const GAObject object = annotations->Get(i);
        if (!object.IsDict())
            continue;
        const GADict annotation(object);
        if (annotation.Get(kNameSubtype) == kNameWidget)
            ListInField(annotation);
        ResolveDestination(annotation, kNameDest);
        FollowActions(annotation.Get(kNameA));
        FollowTriggers(annotation);
    }
}

// Follows the actions that a page or an annotation starts when it is opened, entered, left and so on.
void PageCopier::FollowTriggers(const GADict &holder)
{
    const GADict triggers = holder.FindDict(kNameAA).value_or(GADict());
    GNameAtom trigger;
    for (GADictIterator keys(triggers); keys.NextKey(trigger);)
        FollowActions(triggers.Get(trigger));
}

// Fields that were left out have become null.
static void removeGaps(const GAObject &fields)
{
    for (int i = fields.IsArray() ? GAArray(fields).GetCount() : 0; i-- > 0;)
        if (GAArray(fields).Get(i).IsNull())
            GAArray(fields).Remove(i);
}

// An action may be followed by another one, or by a list of them.
void PageCopier::FollowActions(const GAObject &first)
{
    std::vector<GAObject> waiting{first};
    while (!waiting.empty()) {
        const GAObject next = waiting.back();
        waiting.pop_back();
        if (!followedActions_.Enter(next))
            continue;
        for (const GAObject &element : GetElements(next))
            waiting.push_back(element);
        if (!next.IsDict())
            continue;
        const GADict action(next);
        if (action.Get(kNameS) == kNameGoTo)
            ResolveDestination(action, kNameD);
        removeGaps(action.Get(kNameFields));
        removeGaps(action.Get(kNameT));
        waiting.push_back(action.Get(kNameNext));
    }
}

void PageCopier::ListInField(GADict widget)
{
    for (GADict kid = widget; kid.IsIndirect() && listed_.insert(kid.GetObjectNumber()).second;) {
        auto field = kid.FindDict(kNameParent);
        // In a damaged file, a widget's parent may be a page or a page-tree node. Readers take a page with Kids for such a node.
        if (!field || field->Get(kNameType) == kNamePage || field->Get(kNameType) == kNamePages)
            return;
        // Some files name another widget as the parent, or the widget itself. Some readers don't show a widget that has Kids.
        if (!field->FindArray(kNameKids) && !(field->Get(kNameSubtype) == kNameWidget))
            field->Put(kNameKids, GAArray());
        if (auto kids = field->FindArray(kNameKids))
            kids->Append(kid);
        kid = *field;
    }
}

// The names stay behind with the source's catalog, so a link takes along what its name stands for.
void PageCopier::ResolveDestination(GADict holder, GNameAtom key)
{
    const GAObject stated = holder.Get(key);
    std::optional<GAArray> destination;
    if (stated.GetType() == GAType::String || stated.GetType() == GAType::Name)
        destination = source_.FindDestination(stated);
    else if (stated.IsArray() && GAArray(stated).Get(0).GetType() == GAType::Number)
        destination = GAArray(stated);
    if (!destination)
        return;
    GAArray copy;
    for (int i = 0; i < destination->GetCount(); ++i)
        copy.Append(i > 0 ? strategy_.Clone(destination->Get(i)) : FindPageCopy(destination->Get(i)));
    holder.Put(key, copy);
}

// Some programs write the number of a page in place of the page. In the target, another page has it.
GAObject PageCopier::FindPageCopy(const GAObject &page)
{
    if (page.GetType() != GAType::Number)
        return strategy_.FindCopy(page).value_or(GAObject());
    const std::int64_t place = std::int64_t(page.GetInteger()) - first_;
    return place >= 0 && place < std::ssize(copies_) ? copies_[place] : GAObject();
}

void CopyPages(GODocument &source, int first, int count, GODocument &target, int index)
{
    GOResourceUse use(source);
    CopyPages(source, first, count, target, index, use);
}

void CopyPages(GODocument &source, int first, int count, GODocument &target, int index, GOResourceUse &use)
{
    const GOMapperSuspender sourceSuspender(source);
    const GOMapperSuspender targetSuspender(target);
    const int available = std::min(count, source.GetPageCount() - first);
    PageCopier(source, target, use.Find(first, available)).Run(first, available, index);
}
