/*
 * Reads and edits the layers of a document through the dictionaries that store them.
 * GOOCProperties stands for the entry in the catalog and hands out groups and configurations,
 * whose methods write straight to their own dictionaries. Questions about states go through
 * GOOCStates, which reads the lists of a configuration into sets and doesn't see later changes.
 * Layers are told apart by their object identities, so a group has to be an indirect object to
 * take part.
 */
#include "pdf/document/layers.h"

#include "pdf/objects/containers.h"

#include <algorithm>

// ---- GOOCGroup

std::string GOOCGroup::GetName() const
{
    // A name that isn't a string counts as missing.
    const GAObject name = dictionary.Get(kNameName);
    return name.GetType() == GAType::String ? GAString(name).GetText() : std::string();
}

std::string GOOCGroup::Describe() const
{
    return '\'' + GetName() + '\'';
}

void GOOCGroup::SetName(std::string_view name)
{
    dictionary.Put(kNameName, GAString::FromText(name));
}

// ---- GOOCConfig

static std::set<GAObjectID> readList(const GADict &config, GNameAtom key)
{
    // Only references are taken, since a direct object has no identity to compare.
    std::set<GAObjectID> groups;
    const auto list = config.FindArray(key);
    for (int i = 0; list && i < list->GetCount(); ++i)
        if (const auto group = list->GetReference(i))
            groups.insert(*group);
    return groups;
}

static void takeOut(GADict dict, GNameAtom key, const std::set<GAObjectID> &groups)
{
    auto list = dict.FindArray(key);
    if (!list)
        return;
    bool isFound = false;
    // Runs backwards, so that removing an element doesn't shift those still to be visited.
    for (int i = list->GetCount() - 1; i >= 0; --i)
        if (const auto group = list->GetReference(i); group && groups.contains(*group)) {
            list->Remove(i);
            isFound = true;
        }
    // Only a list that this call has emptied is removed. One that was empty before stays.
    if (isFound && list->GetCount() == 0)
        dict.Remove(key);
}

bool GOOCConfig::GetGroupState(const GOOCGroup &group) const
{
    return GOOCStates(*this).IsOn(group);
}

void GOOCConfig::SetGroupState(const GOOCGroup &group, bool on)
{
    const std::pair state(group, on);
    SetGroupStates({&state, 1});
}

// Takes the layers out of both lists and then lists only those whose state the base state doesn't
// give. With a base state of ON, a hidden layer goes into OFF and a shown one is listed nowhere.
// With Unchanged, each layer is listed, because otherwise the configuration would not touch it.
void GOOCConfig::SetGroupStates(std::span<const std::pair<GOOCGroup, bool>> states)
{
    std::set<GAObjectID> groups;
    for (const auto &[group, on] : states)
        groups.insert(group.dictionary.GetID());
    takeOut(dictionary, kNameON, groups);
    takeOut(dictionary, kNameOFF, groups);
    // Must be read after the removal, so that it tells what the base state alone does with these
    // layers. It isn't refreshed in the loop, so a layer given twice could be listed twice.
    const GOOCStates others(*this);
    for (const auto &[group, on] : states)
        if (others.IsOn(group) != on || others.LeavesUnchanged(group))
            GetOrCreateArray(dictionary, on ? kNameON : kNameOFF).Append(group.dictionary);
}

// A text counts as the label only at the start of a list, and other elements that are neither
// layers nor lists are left out. A list that follows a layer becomes its neighbour in the tree,
// not its child. The depth limit and the visited lists end the recursion when lists contain each
// other.
static GOOCOrderNode readOrder(const GAArray &list, int depth, GAVisitedSet &visited)
{
    GOOCOrderNode node;
    for (int i = 0; i < list.GetCount(); ++i) {
        const GAObject element = list.Get(i);
        if (i == 0 && element.GetType() == GAType::String)
            node.label = GAString(element).GetText();
        else if (element.IsDict())
            node.children.push_back({{}, GOOCGroup(GADict(element)), {}});
        else if (element.IsArray() && depth < GLimits::Get().nesting && visited.Enter(element))
            node.children.push_back(readOrder(GAArray(element), depth + 1, visited));
    }
    return node;
}

GOOCOrderNode GOOCConfig::ReadOrderTree() const
{
    const auto order = dictionary.FindArray(kNameOrder);
    GAVisitedSet visited;
    // The outermost list is entered too, so a nested reference back to it is skipped.
    return order && visited.Enter(*order) ? readOrder(*order, 0, visited) : GOOCOrderNode();
}

// The label goes first, the only place where readOrder recognises it. For a node with a layer only
// the layer is written, not its children.
static GAArray writeOrder(const GOOCOrderNode &node)
{
    GAArray list;
    if (!node.label.empty())
        list.Append(GAString::FromText(node.label));
    for (const GOOCOrderNode &child : node.children)
        list.Append(child.group ? GAObject(child.group->dictionary) : GAObject(writeOrder(child)));
    return list;
}

void GOOCConfig::WriteOrderTree(const GOOCOrderNode &root)
{
    if (root.children.empty())
        dictionary.Remove(kNameOrder);
    else
        dictionary.Put(kNameOrder, writeOrder(root));
}

void GOOCConfig::AddToOrder(const GOOCGroup &group)
{
    GetOrCreateArray(dictionary, kNameOrder).Append(group.dictionary);
}

static bool removeFrom(GOOCOrderNode &node, const GOOCGroup &group)
{
    // Removes matches among the children first and then searches those that remain, without
    // stopping at a hit, because a layer may be listed in several places.
    bool removed = std::erase_if(node.children, [&group](const GOOCOrderNode &child) { return child.group == group; }) > 0;
    for (GOOCOrderNode &child : node.children)
        removed |= removeFrom(child, group);
    return removed;
}

void GOOCConfig::RemoveGroup(const GOOCGroup &group)
{
    const std::set removed{group.dictionary.GetID()};
    takeOut(dictionary, kNameON, removed);
    takeOut(dictionary, kNameOFF, removed);
    // The order is rewritten only if the layer was in it. Otherwise elements that readOrder leaves
    // out would be lost for nothing.
    if (GOOCOrderNode order = ReadOrderTree(); removeFrom(order, group))
        WriteOrderTree(order);
    takeOut(dictionary, kNameLocked, removed);
    const auto usages = dictionary.FindArray(kNameAS);
    for (int i = 0; usages && i < usages->GetCount(); ++i)
        if (const GAObject usage = usages->Get(i); usage.IsDict())
            takeOut(GADict(usage), kNameOCGs, removed);
}

// ---- GOOCStates

GOOCStates::GOOCStates(const GOOCConfig &config)
    : on_(readList(config.dictionary, kNameON)), off_(readList(config.dictionary, kNameOFF))
{
    // A missing or unknown base state counts as ON. So does Unchanged in the default
    // configuration, as there is no earlier state to keep.
    const GAObject base = config.dictionary.Get(kNameBaseState);
    isUnchangedAtFirst_ = base == kNameUnchanged && !config.isDefault;
    isOnAtFirst_ = !(base == kNameOFF) && !isUnchangedAtFirst_;
}

bool GOOCStates::IsOn(const GOOCGroup &group) const
{
    const GAObjectID id = group.dictionary.GetID();
    // Only the list that opposes the base state matters: with ON, a layer in both lists is hidden,
    // and with OFF it is shown. Under Unchanged an unlisted layer gives false here, so callers
    // need LeavesUnchanged to tell it from a hidden one.
    return isOnAtFirst_ ? !off_.contains(id) : on_.contains(id);
}

bool GOOCStates::LeavesUnchanged(const GOOCGroup &group) const
{
    const GAObjectID id = group.dictionary.GetID();
    return isUnchangedAtFirst_ && !on_.contains(id) && !off_.contains(id);
}

// ---- GOOCProperties

GOOCProperties::GOOCProperties(GADoc document, GADict properties)
    : document_(std::move(document)), properties_(std::move(properties))
{
    // The other methods count on both entries. Since Find comes through here as well, merely
    // looking for the layers can change the document.
    GetOrCreateArray(properties_, kNameOCGs);
    if (!properties_.FindDict(kNameD))
        properties_.Put(kNameD, GADict());
}

std::optional<GOOCProperties> GOOCProperties::Find(const GADoc &document)
{
    const auto properties = document.GetRoot().FindDict(kNameOCProperties);
    return properties ? std::optional(GOOCProperties(document, *properties)) : std::nullopt;
}

GOOCProperties GOOCProperties::FindOrCreate(GADoc document)
{
    // An entry that is no dictionary is replaced too, so the Find below has a result to
    // dereference.
    if (!document.GetRoot().FindDict(kNameOCProperties))
        document.GetRoot().Put(kNameOCProperties, GADict());
    return *Find(document);
}

std::vector<GOOCGroup> GOOCProperties::GetGroups() const
{
    std::vector<GOOCGroup> groups;
    const GAArray list = properties_.GetArray(kNameOCGs);
    // Direct objects and other elements are skipped, but a layer that is listed twice is returned
    // twice.
    for (int i = 0; i < list.GetCount(); ++i)
        if (const GAObject group = list.Get(i); group.IsDict() && group.IsIndirect())
            groups.emplace_back(GADict(group));
    return groups;
}

GOOCGroup GOOCProperties::CreateGroup(std::string_view name)
{
    // Made indirect, because the lists of states find a layer by its identity.
    GOOCGroup group(GADict(document_.AddIndirect(GADict{{kNameType, kNameOCG}})));
    group.SetName(name);
    AddGroup(group, true);
    return group;
}

void GOOCProperties::AddGroup(const GOOCGroup &group, bool toOrder)
{
    // RemoveGroup may have taken the properties out of the catalog with the last layer. This puts
    // them back, so the same object can go on being used.
    if (!document_.GetRoot().HasKey(kNameOCProperties))
        document_.GetRoot().Put(kNameOCProperties, properties_);
    properties_.GetArray(kNameOCGs).Append(group.dictionary);
    if (toOrder)
        GetDefaultConfig().AddToOrder(group);
}

void GOOCProperties::RemoveGroup(const GOOCGroup &group)
{
    properties_.GetArray(kNameOCGs).RemoveObject(group.dictionary);
    GetDefaultConfig().RemoveGroup(group);
    for (GOOCConfig &config : GetAlternateConfigs())
        config.RemoveGroup(group);
    // GetGroups counts indirect dictionaries only, so leftover elements of another kind don't keep
    // the properties in the catalog.
    if (GetGroups().empty())
        document_.GetRoot().Remove(kNameOCProperties);
}

GOOCConfig GOOCProperties::GetDefaultConfig() const
{
    return GOOCConfig(properties_.GetDict(kNameD), true);
}

std::vector<GOOCConfig> GOOCProperties::GetAlternateConfigs() const
{
    std::vector<GOOCConfig> configs;
    const auto list = properties_.FindArray(kNameConfigs);
    // These aren't marked as default, so a base state of Unchanged keeps its meaning in them.
    for (int i = 0; list && i < list->GetCount(); ++i)
        if (const GAObject config = list->Get(i); config.IsDict())
            configs.emplace_back(GADict(config));
    return configs;
}

void GOOCProperties::AddConfig(GADict config)
{
    GetOrCreateArray(properties_, kNameConfigs).Append(config);
}
