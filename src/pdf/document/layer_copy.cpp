#include "pdf/document/layer_copy.h"

#include "pdf/document/layers.h"
#include "pdf/objects/compare.h"
#include "pdf/objects/containers.h"

#include <algorithm>
#include <map>
#include <set>

namespace {
struct NewLayer
{
    GOOCGroup source;
    GOOCGroup copy;
};
} // namespace

// Returns the events at which the layer follows its own Usage entry.
static std::set<std::string_view> findUsageEvents(const GOOCConfig &config, const GOOCGroup &group)
{
    std::set<std::string_view> events;
    for (const GADict &rule : GetDicts(config.dictionary.Get(kNameAS))) {
        const auto isGroup = [&group](const GAObject &listed) { return listed.IsSame(group.dictionary); };
        if (std::ranges::any_of(GetElements(rule.Get(kNameOCGs)), isGroup))
            events.insert(FindName(rule, kNameEvent).value_or(GNameAtom()).GetText());
    }
    return events;
}

static std::vector<NewLayer> copyGroups(const GOOCProperties &source, GOOCProperties &target, GACloneStrategy &strategy)
{
    const GOOCConfig from = source.GetDefaultConfig();
    const GOOCConfig to = target.GetDefaultConfig();
    // The target's layers by name. Each one is matched with one layer of the source at most.
    std::multimap<std::string, GOOCGroup> known;
    for (const GOOCGroup &group : target.GetGroups())
        known.emplace(group.GetName(), group);
    std::vector<NewLayer> added;
    for (const GOOCGroup &group : source.GetGroups()) {
        const auto [first, last] = known.equal_range(group.GetName());
        // Layers that are shown or printed differently stay apart, so that the pages look as they did.
        const auto equal = std::find_if(first, last, [&](const auto &entry) {
            return IsEquivalent(entry.second.dictionary, group.dictionary) &&
                   to.GetGroupState(entry.second) == from.GetGroupState(group) &&
                   findUsageEvents(to, entry.second) == findUsageEvents(from, group);
        });
        if (equal != last) {
            strategy.RecordCopy(group.dictionary, equal->second.dictionary);
            known.erase(equal);
            continue;
        }
        const GOOCGroup copy(GADict(strategy.Clone(group.dictionary)));
        target.AddGroup(copy, false);
        added.push_back({group, copy});
    }
    return added;
}

static void collectGroups(const GOOCOrderNode &node, std::set<GAObjectID> &groups)
{
    if (node.group && node.group->dictionary.IsIndirect())
        groups.insert(node.group->dictionary.GetID());
    for (const GOOCOrderNode &child : node.children)
        collectGroups(child, groups);
}

// Returns the target's counterparts of the layers in a list of the source that are new.
static std::vector<GAObject> findCounterparts(const GAObject &list, const std::vector<NewLayer> &layers)
{
    std::set<GAObjectID> listed;
    for (const GADict &group : GetDicts(list))
        if (group.IsIndirect())
            listed.insert(group.GetID());
    std::vector<GAObject> copies;
    for (const NewLayer &layer : layers)
        if (listed.contains(layer.source.dictionary.GetID()))
            copies.push_back(layer.copy.dictionary);
    return copies;
}

// Returns the entry of AS that applies the same categories at the same event, and makes it when there is none.
static GADict findUsageRule(const GADict &config, const GADict &rule, GACloneStrategy &strategy)
{
    for (const GADict &other : GetDicts(config.Get(kNameAS)))
        if (IsEquivalent(other, rule, {.ignoredKeys = {kNameOCGs}}))
            return other;
    const GADict added{{kNameEvent, strategy.Clone(rule.Get(kNameEvent))},
                       {kNameCategory, strategy.Clone(rule.Get(kNameCategory))}};
    GetOrCreateArray(config, kNameAS).Append(added);
    return added;
}

// New layers keep their rules for printing and viewing, their locks, and the layers that they exclude.
static void addRules(const std::vector<NewLayer> &layers, const GADict &from, const GADict &to, GACloneStrategy &strategy)
{
    GAVisitedSet visited;
    for (const GADict &rule : GetDicts(from.Get(kNameAS))) {
        if (!visited.Enter(rule))
            continue;
        const std::vector<GAObject> copies = findCounterparts(rule.Get(kNameOCGs), layers);
        if (copies.empty())
            continue;
        GAArray list = GetOrCreateArray(findUsageRule(to, rule, strategy), kNameOCGs);
        for (const GAObject &copy : copies)
            list.Append(copy);
    }
    for (const GAObject &copy : findCounterparts(from.Get(kNameLocked), layers))
        GetOrCreateArray(to, kNameLocked).Append(copy);
    for (const GAObject &exclusive : GetElements(from.Get(kNameRBGroups)))
        if (visited.Enter(exclusive) && !findCounterparts(exclusive, layers).empty())
            GetOrCreateArray(to, kNameRBGroups).Append(strategy.Clone(exclusive));
}

static void addLayers(const std::vector<NewLayer> &layers, const GOOCConfig &from, GOOCConfig to, GACloneStrategy &strategy)
{
    if (layers.empty())
        return;
    std::set<GAObjectID> ordered;
    collectGroups(from.ReadOrderTree(), ordered);
    for (const NewLayer &layer : layers) {
        if (ordered.contains(layer.source.dictionary.GetID()))
            to.AddToOrder(layer.copy);
        if (!from.LeavesUnchanged(layer.source) || !to.LeavesUnchanged(layer.copy))
            to.SetGroupState(layer.copy, from.GetGroupState(layer.source));
    }
    addRules(layers, from.dictionary, to.dictionary, strategy);
}

void CopyLayers(const GADoc &source, const GADoc &target, GACloneStrategy &strategy)
{
    const auto from = GOOCProperties::Find(source);
    if (!from)
        return;
    GOOCProperties to = GOOCProperties::FindOrCreate(target);
    const bool hadLayers = !to.GetGroups().empty();
    const std::vector<NewLayer> added = copyGroups(*from, to, strategy);
    const GOOCConfig standard = to.GetDefaultConfig();
    if (hadLayers || standard.dictionary.GetCount() > 0)
        addLayers(added, from->GetDefaultConfig(), standard, strategy);
    else
        CopyEntries(from->GetDefaultConfig().dictionary, standard.dictionary, strategy);
    std::vector<GOOCConfig> known = to.GetAlternateConfigs();
    for (const GOOCConfig &config : from->GetAlternateConfigs()) {
        const auto equal = std::ranges::find_if(known, [&config](const GOOCConfig &other) {
            return IsEquivalent(other.dictionary, config.dictionary, {.ignoredKeys = {kNameOrder, kNameON, kNameOFF}});
        });
        if (equal != known.end())
            addLayers(added, config, *equal, strategy);
        else
            to.AddConfig(GADict(strategy.Clone(config.dictionary)));
    }
}
