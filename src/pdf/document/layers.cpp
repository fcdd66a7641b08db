#include "pdf/document/layers.h"

#include "pdf/objects/containers.h"

#include <algorithm>

// ---- GOOCGroup

std::string GOOCGroup::GetName() const
{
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

static bool lists(const GADict &config, GNameAtom key, const GOOCGroup &group)
{
    const auto list = config.FindArray(key);
    for (int i = 0; list && i < list->GetCount(); ++i)
        if (list->GetReference(i) == group.dictionary.GetID())
            return true;
    return false;
}

static void takeOut(GADict dict, GNameAtom key, const GOOCGroup &group)
{
    auto list = dict.FindArray(key);
    if (list && list->RemoveObject(group.dictionary) && list->GetCount() == 0)
        dict.Remove(key);
}

bool GOOCConfig::GetGroupState(const GOOCGroup &group) const
{
    const GAObject base = dictionary.Get(kNameBaseState);
    const bool isOnAtFirst = !(base == kNameOFF) && !(base == kNameUnchanged);
    return isOnAtFirst ? !lists(dictionary, kNameOFF, group) : lists(dictionary, kNameON, group);
}

bool GOOCConfig::LeavesUnchanged(const GOOCGroup &group) const
{
    return dictionary.Get(kNameBaseState) == kNameUnchanged && !lists(dictionary, kNameON, group) &&
           !lists(dictionary, kNameOFF, group);
}

void GOOCConfig::SetGroupState(const GOOCGroup &group, bool on)
{
    takeOut(dictionary, kNameON, group);
    takeOut(dictionary, kNameOFF, group);
    if (GetGroupState(group) != on || LeavesUnchanged(group))
        GetOrCreateArray(dictionary, on ? kNameON : kNameOFF).Append(group.dictionary);
}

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
    return order && visited.Enter(*order) ? readOrder(*order, 0, visited) : GOOCOrderNode();
}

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
    bool removed = std::erase_if(node.children, [&group](const GOOCOrderNode &child) { return child.group == group; }) > 0;
    for (GOOCOrderNode &child : node.children)
        removed |= removeFrom(child, group);
    return removed;
}

void GOOCConfig::RemoveGroup(const GOOCGroup &group)
{
    takeOut(dictionary, kNameON, group);
    takeOut(dictionary, kNameOFF, group);
    if (GOOCOrderNode order = ReadOrderTree(); removeFrom(order, group))
        WriteOrderTree(order);
    takeOut(dictionary, kNameLocked, group);
    const auto usages = dictionary.FindArray(kNameAS);
    for (int i = 0; usages && i < usages->GetCount(); ++i)
        if (const GAObject usage = usages->Get(i); usage.IsDict())
            takeOut(GADict(usage), kNameOCGs, group);
}

// ---- GOOCProperties

GOOCProperties::GOOCProperties(GADoc document, GADict properties)
    : document_(std::move(document)), properties_(std::move(properties))
{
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
    if (!document.GetRoot().FindDict(kNameOCProperties))
        document.GetRoot().Put(kNameOCProperties, GADict());
    return *Find(document);
}

std::vector<GOOCGroup> GOOCProperties::GetGroups() const
{
    std::vector<GOOCGroup> groups;
    const GAArray list = properties_.GetArray(kNameOCGs);
    for (int i = 0; i < list.GetCount(); ++i)
        if (const GAObject group = list.Get(i); group.IsDict() && group.IsIndirect())
            groups.emplace_back(GADict(group));
    return groups;
}

GOOCGroup GOOCProperties::CreateGroup(std::string_view name)
{
    GOOCGroup group(GADict(document_.AddIndirect(GADict{{kNameType, kNameOCG}})));
    group.SetName(name);
    AddGroup(group, true);
    return group;
}

void GOOCProperties::AddGroup(const GOOCGroup &group, bool toOrder)
{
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
    if (GetGroups().empty())
        document_.GetRoot().Remove(kNameOCProperties);
}

GOOCConfig GOOCProperties::GetDefaultConfig() const
{
    return GOOCConfig(properties_.GetDict(kNameD));
}

std::vector<GOOCConfig> GOOCProperties::GetAlternateConfigs() const
{
    std::vector<GOOCConfig> configs;
    const auto list = properties_.FindArray(kNameConfigs);
    for (int i = 0; list && i < list->GetCount(); ++i)
        if (const GAObject config = list->Get(i); config.IsDict())
            configs.emplace_back(GADict(config));
    return configs;
}

void GOOCProperties::AddConfig(GADict config)
{
    GetOrCreateArray(properties_, kNameConfigs).Append(config);
}
