/*
 * Reads and edits the form tree that hangs from the AcroForm entry of a document's catalog. Fields
 * are views of dictionaries: questions about names, types and inherited values climb the Parent
 * links, while listings descend through Kids. Both walks remember what they have visited and stop
 * at the nesting limit, so a damaged file with circular links still ends them. The manager looks
 * the form up anew for each call, and additions create the form on demand. Copying and removal
 * work on a field together with its whole subtree.
 */
#include "pdf/document/form.h"

#include "pdf/document/document.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"

#include <algorithm>

// ---- GOInteractiveFormField

static bool isBareWidget(const GADict &kid)
{
    // A kid with a name of its own is a field that happens to be merged with its widget, so a
    // missing T is what tells a mere widget from a field.
    return kid.Get(kNameSubtype) == kNameWidget && !kid.HasKey(kNameT);
}

std::vector<GADict> GOInteractiveFormField::GetLineage() const
{
    std::vector<GADict> lineage;
    GAVisitedSet visited;
    // The field itself comes first, so a lookup that goes from front to back lets the nearest
    // dictionary win.
    for (std::optional<GADict> field = dictionary_;
         field && visited.Enter(*field) && std::ssize(lineage) < GLimits::Get().nesting; field = field->FindDict(kNameParent))
        lineage.push_back(*field);
    return lineage;
}

std::string GOInteractiveFormField::GetPartialName() const
{
    const auto name = FindString(dictionary_, kNameT);
    return name ? name->GetText() : std::string();
}

std::string GOInteractiveFormField::GetFullName() const
{
    std::string name;
    // Walks from the topmost ancestor down. Ancestors without T add nothing, not even a dot: "a",
    // an unnamed group and "b" give "a.b".
    const std::vector<GADict> lineage = GetLineage();
    for (auto field = lineage.rbegin(); field != lineage.rend(); ++field)
        if (const auto partial = FindString(*field, kNameT))
            name += (name.empty() ? "" : ".") + partial->GetText();
    return name;
}

GAObject GOInteractiveFormField::GetInherited(GNameAtom key) const
{
    // The mere presence of the key ends the search, whatever the type of its value.
    for (const GADict &field : GetLineage())
        if (field.HasKey(key))
            return field.Get(key);
    return {};
}

GNameAtom GOInteractiveFormField::GetFieldType() const
{
    const GAObject type = GetInherited(kNameFT);
    return type.GetType() == GAType::Name ? type.GetName() : GNameAtom();
}

bool GOInteractiveFormField::HasWidget() const
{
    const auto kids = dictionary_.FindArray(kNameKids);
    if (!kids)
        return dictionary_.Get(kNameSubtype) == kNameWidget;
    // The first kid decides for the whole field; later kids are not looked at.
    return kids->Get(0).IsDict() && isBareWidget(kids->GetDict(0));
}

// ---- GOInteractiveFormManager

std::vector<GADict> CollectFieldTrees(const std::vector<GADict> &roots)
{
    std::vector<GADict> all;
    GAVisitedSet visited;
    std::vector<std::pair<GADict, int>> waiting;
    // Pushes in reverse because the list is used as a stack. With roots A and B, A is popped first
    // and its kids land above B, so A's whole subtree precedes B.
    const auto enqueue = [&waiting](const std::vector<GADict> &fields, int depth) {
        for (auto field = fields.rbegin(); field != fields.rend(); ++field)
            waiting.emplace_back(*field, depth);
    };
    enqueue(roots, 1);
    while (!waiting.empty()) {
        const auto [field, depth] = waiting.back();
        waiting.pop_back();
        if (!visited.Enter(field))
            continue;
        all.push_back(field);
        // The Kids array is entered as well, so one that two fields share is expanded once. A
        // field at the depth limit is still listed, but its kids are not.
        if (const GAObject kids = field.Get(kNameKids); depth < GLimits::Get().nesting && visited.Enter(kids))
            enqueue(GetDicts(kids), depth + 1);
    }
    return all;
}

GAObject GOInteractiveFormManager::GetFormEntry(GNameAtom key) const
{
    const auto form = document_->GetGADoc().GetRoot().FindDict(kNameAcroForm);
    return form ? form->Get(key) : GAObject();
}

GADict GOInteractiveFormManager::GetOrCreateForm()
{
    return GetOrCreateDict(document_->GetGADoc().GetRoot(), kNameAcroForm, GAPlacement::Indirect);
}

std::vector<GOInteractiveFormField> GOInteractiveFormManager::GetFields(GNameAtom type, std::optional<bool> withWidget) const
{
    std::vector<GOInteractiveFormField> fields;
    for (const GADict &dictionary : GetDicts(GetFormEntry(kNameFields)))
        if (const GOInteractiveFormField field(dictionary);
            field.GetFieldType() == type && (!withWidget || field.HasWidget() == *withWidget))
            fields.push_back(field);
    return fields;
}

std::vector<GOInteractiveFormField> GOInteractiveFormManager::GetAllFields() const
{
    std::vector<GOInteractiveFormField> fields;
    for (const GADict &dictionary : CollectFieldTrees(GetDicts(GetFormEntry(kNameFields))))
        if (!isBareWidget(dictionary))
            fields.emplace_back(dictionary);
    return fields;
}

std::optional<GOInteractiveFormField> GOInteractiveFormManager::FindField(std::string_view fullName,
                                                                          std::optional<GNameAtom> type) const
{
    const std::vector<GOInteractiveFormField> fields = GetAllFields();
    // Searches backwards so that the last of several equal names wins. The partial name is
    // compared first, as it spares most fields the climb that builds the full name.
    for (auto field = fields.rbegin(); field != fields.rend(); ++field)
        if (fullName.ends_with(field->GetPartialName()) && field->GetFullName() == fullName &&
            (!type || field->GetFieldType() == *type))
            return *field;
    return std::nullopt;
}

GOInteractiveFormField GOInteractiveFormManager::AddField(const GADict &field)
{
    // A direct dictionary first becomes an indirect object. The returned field wraps that object,
    // so later changes through it reach the form.
    const GADict added(field.IsIndirect() ? GAObject(field) : document_->GetGADoc().AddIndirect(field));
    GetOrCreateArray(GetOrCreateForm(), kNameFields, GAPlacement::Indirect).Append(added);
    return GOInteractiveFormField(added);
}

GOInteractiveFormField GOInteractiveFormManager::CreateSignatureField(std::string_view name)
{
    // Adds the bit to those already set: 2 becomes 3, and AppendOnly is kept.
    SetSigFlags(GetSigFlags() | GOSigFlags::SignaturesExist);
    return AddField(GADict{{kNameFT, kNameSig}, {kNameT, GAString::FromText(name)}});
}

namespace {
// Leaves the pages and the catalog behind, through which a field would take its whole document along.
class FieldCloneStrategy : public GACloneStrategy
{
public:
    using GACloneStrategy::GACloneStrategy;

private:
    GACopy Decide(GNameAtom, const GAObject &value) override
    {
        const GAObject type = value.IsDict() ? GADict(value).Get(kNameType) : GAObject();
        return type == kNamePage || type == kNameCatalog ? GACopy::Skip : GACopy::Deep;
    }
};
} // namespace

GOInteractiveFormField GOInteractiveFormManager::CopyField(const GOInteractiveFormField &field)
{
    FieldCloneStrategy strategy(document_->GetGADoc());
    // Has to come before the clone. It records the parent as already copied, to nothing, so that
    // the Parent link does not pull in the ancestors and, through their Kids, the sibling fields.
    strategy.RecordCopy(field.GetDictionary().Get(kNameParent), {});
    GADict copy(strategy.Clone(field.GetDictionary()));
    // The copy has no parent to inherit from, so these entries are written into it unless it has
    // its own.
    for (const GNameAtom key : {kNameFT, kNameFf, kNameV, kNameDV, kNameDA, kNameQ})
        if (!copy.HasKey(key))
            copy.Put(key, strategy.Clone(field.GetInherited(key)));
    return AddField(copy);
}

void GOInteractiveFormManager::RemoveField(const GOInteractiveFormField &field)
{
    // The tree is gathered before anything is unlinked, and its object numbers then identify the
    // members wherever they are referenced.
    const std::vector<GADict> tree = CollectFieldTrees({field.GetDictionary()});
    std::unordered_set<std::uint32_t> numbers;
    for (const GADict &member : tree)
        if (member.IsIndirect())
            numbers.insert(member.GetObjectNumber());
    const auto isRemoved = [&](const GAObject &object) {
        // Direct objects have no number to compare, so among them just the field itself is
        // recognized.
        return object.IsIndirect() ? numbers.contains(object.GetObjectNumber()) : object.IsSame(field.GetDictionary());
    };
    const auto removeFrom = [&isRemoved](const GAObject &list) {
        // Counts down so that a removal does not shift the entries still to be checked.
        for (int i = list.IsArray() ? GAArray(list).GetCount() : 0; i-- > 0;)
            if (isRemoved(GAArray(list).Get(i)))
                GAArray(list).Remove(i);
    };

    const GOMapperSuspender suspender(*document_);
    for (int index = 0; index < document_->GetPageCount(); ++index) {
        GOPage page = document_->GetPage(index);
        for (const GOAnnotation &annotation : page.GetAnnotations())
            if (isRemoved(annotation.GetDictionary()))
                page.RemoveAnnotation(annotation);
    }
    // The parent stays even when it loses its last kid, but without an empty Kids array, whose
    // presence would keep HasWidget from looking at the parent's own Subtype.
    if (auto parent = field.GetDictionary().FindDict(kNameParent)) {
        removeFrom(parent->Get(kNameKids));
        if (GetElements(parent->Get(kNameKids)).empty())
            parent->Remove(kNameKids);
    }
    removeFrom(GetFormEntry(kNameFields));
    // CO lists the fields in the order in which they are calculated.
    removeFrom(GetFormEntry(kNameCO));
}

int GOInteractiveFormManager::GetSigFlags() const
{
    // A missing form or an entry that is not a number counts as no flags.
    const GAObject flags = GetFormEntry(kNameSigFlags);
    return flags.GetType() == GAType::Number ? flags.GetInteger() : 0;
}

void GOInteractiveFormManager::SetSigFlags(int flags)
{
    GetOrCreateForm().Put(kNameSigFlags, flags);
}
