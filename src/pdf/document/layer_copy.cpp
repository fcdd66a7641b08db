#include "pdf/document/layer_copy.h"

#include "pdf/document/layers.h"
#include "pdf/objects/compare.h"

#include <algorithm>
#include <map>

namespace {
struct NewLayer
{
    GOOCGroup source, copy;
};
} // namespace

static std::vector<NewLayer> copyGroups(const GOOCProperties &source, GOOCProperties &target, GACloneStrategy &strategy)
{
    const GOOCConfig from = source.GetDefaultConfig(), to = target.GetDefaultConfig();
    std::multimap<std::string, GOOCGroup> known; // each stands for one layer of the source at most
    for (const GOOCGroup &group : target.GetGroups())
        known.emplace(group.GetName(), group);
    std::vector<NewLayer> added;
    for (const GOOCGroup &group : source.GetGroups()) {
        const auto [first, last] = known.equal_range(group.GetName());
        // Shown here and hidden there, they stay two: pages look as they did.
        const auto equal = std::find_if(first, last, [&](const auto &entry) {
            return IsEquivalent(entry.second.dictionary, group.dictionary) &&
                   to.GetGroupState(entry.second) == from.GetGroupState(group);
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

static bool holds(const GOOCOrderNode &node, const GOOCGroup &group)
{
    return node.group == group ||
           std::ranges::any_of(node.children, [&group](const GOOCOrderNode &child) { return holds(child, group); });
}

static void addLayers(const std::vector<NewLayer> &layers, const GOOCConfig &from, GOOCConfig to)
{
    const GOOCOrderNode order = layers.empty() ? GOOCOrderNode() : from.ReadOrderTree();
    for (const NewLayer &layer : layers) {
        if (holds(order, layer.source))
            to.AddToOrder(layer.copy);
        to.SetGroupState(layer.copy, from.GetGroupState(layer.source));
    }
}

void CopyLayers(const GADoc &source, const GADoc &target, GACloneStrategy &strategy)
{
    const auto from = GOOCProperties::Find(source);
    if (!from)
        return;
    GOOCProperties to = GOOCProperties::FindOrCreate(target);
    const std::vector<NewLayer> added = copyGroups(*from, to, strategy);
    GADict standard = to.GetDefaultConfig().dictionary;
    if (standard.GetCount() > 0) {
        addLayers(added, from->GetDefaultConfig(), to.GetDefaultConfig());
    } else {
        GNameAtom key;
        GAObject value;
        for (GADictIterator entries(from->GetDefaultConfig().dictionary); entries.Next(key, value);)
            standard.Put(key, strategy.Clone(value));
    }
    std::vector<GOOCConfig> known = to.GetAlternateConfigs();
    for (const GOOCConfig &config : from->GetAlternateConfigs()) {
        const auto equal = std::ranges::find_if(known, [&config](const GOOCConfig &other) {
            return IsEquivalent(other.dictionary, config.dictionary, {.ignoredKeys = {kNameOrder, kNameON, kNameOFF}});
        });
        if (equal != known.end())
            addLayers(added, config, *equal);
        else
            to.AddConfig(GADict(strategy.Clone(config.dictionary)));
    }
}
