/*
 * Brings the layers of one document into another together with their states, order, usage rules
 * and further configurations. CopyLayers first lets copyGroups pair each source layer with an
 * equal one of the target or clone it, and the strategy learns of both. Only the cloned ones come
 * back as NewLayer pairs, and these pairs then drive the merging of the configurations. So a
 * matched layer keeps the states that the target gave it. The groups come before the
 * configurations, because a configuration that is cloned whole refers to its layers.
 */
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

// The events at which layers follow their own Usage entries.
using UsageEvents = std::map<GAObjectID, std::set<std::string_view>>;
} // namespace

// Of very many candidates, only the first ones are compared: a hostile file could make all with all take hours.
constexpr int mostCandidates = 100;

// Steps one by one, so it also serves iterators that can't jump, such as those of the multimap. Of
// 250 candidates the result points at the 101st, and of 30 it is the given end.
template<class Iterator>
static Iterator limitCandidates(Iterator first, Iterator last)
{
    for (int i = 0; i < mostCandidates && first != last; ++i)
        ++first;
    return first;
}

// Turns the rules around: a rule lists its layers, while the result gives for each layer the
// events of all rules that name it. A rule without an event is filed under an empty text, and a
// layer that is a direct object has no identity and is skipped.
static UsageEvents readUsageEvents(const GOOCConfig &config)
{
    UsageEvents events;
    for (const GADict &rule : GetDicts(config.dictionary.Get(kNameAS))) {
        const std::string_view event = FindName(rule, kNameEvent).value_or(GNameAtom()).GetText();
        for (const GADict &group : GetDicts(rule.Get(kNameOCGs)))
            if (group.IsIndirect())
                events[group.GetID()].insert(event);
    }
    return events;
}

namespace {
// Finds the layers that the target has already. Each one is matched with one layer of the source at most.
class KnownLayers
{
public:
    KnownLayers(const GOOCProperties &source, const GOOCProperties &target);

    // Layers that are shown or printed differently stay apart, so that the pages look as they did.
    std::optional<GOOCGroup> TakeEqual(const GOOCGroup &group);

private:
    // The states and events of both sides are read once, when the object is made, and not again
    // for each pair that is compared.
    GOOCStates states_;
    GOOCStates knownStates_;
    UsageEvents events_;
    UsageEvents knownEvents_;
    // The target's layers by name. A layer leaves the map when it is matched, which is what keeps
    // the matching one to one.
    std::multimap<std::string, GOOCGroup> groups_;
};
} // namespace

KnownLayers::KnownLayers(const GOOCProperties &source, const GOOCProperties &target)
    : states_(source.GetDefaultConfig()), knownStates_(target.GetDefaultConfig()),
      events_(readUsageEvents(source.GetDefaultConfig())), knownEvents_(readUsageEvents(target.GetDefaultConfig()))
{
    for (const GOOCGroup &group : target.GetGroups())
        groups_.emplace(group.GetName(), group);
}

// The name narrows the candidates, and the lookups of states and events run before the deep
// comparison of the dictionaries. A layer without events gets an empty set from the map, so two
// such layers agree.
std::optional<GOOCGroup> KnownLayers::TakeEqual(const GOOCGroup &group)
{
    const auto [first, end] = groups_.equal_range(group.GetName());
    const auto last = limitCandidates(first, end);
    const auto equal = std::find_if(first, last, [&](const auto &entry) {
        return knownStates_.IsOn(entry.second) == states_.IsOn(group) &&
               knownEvents_[entry.second.dictionary.GetID()] == events_[group.dictionary.GetID()] &&
               IsEquivalent(entry.second.dictionary, group.dictionary);
    });
    if (equal == last)
        return std::nullopt;
    // With two equal source layers named Draft and one in the target, the first takes it and the
    // second finds none and is cloned.
    return groups_.extract(equal).mapped();
}

static std::vector<NewLayer> copyGroups(const GOOCProperties &source, GOOCProperties &target, bool hadLayers,
                                        GACloneStrategy &strategy)
{
    // Reading the names and states of thousands of layers takes long, and a part of a split file begins without any.
    std::optional<KnownLayers> known;
    // Without this object every source layer is cloned.
    if (hadLayers)
        known.emplace(source, target);
    std::vector<NewLayer> added;
    for (const GOOCGroup &group : source.GetGroups()) {
        if (const auto equal = known ? known->TakeEqual(group) : std::nullopt) {
            // Later clones that refer to the source layer are led to the existing one. It isn't
            // added to the result, so addLayers leaves its states alone.
            strategy.RecordCopy(group.dictionary, equal->dictionary);
            continue;
        }
        const GOOCGroup copy(GADict(strategy.Clone(group.dictionary)));
        // The copy stays out of the order here, since addLayers lists it only if the source does.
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

// The copies of the new layers by their identities in the source.
using Copies = std::map<GAObjectID, GAObject>;

// Returns the copies of the layers in a list of the source.
static std::vector<GAObject> findCopies(const GAObject &list, const Copies &copies)
{
    // Keeps the order of the list and names each layer once, even if the list repeats it. Layers
    // that were matched aren't among the copies and drop out.
    std::vector<GAObject> found;
    std::set<GAObjectID> listed;
    for (const GADict &group : GetDicts(list))
        if (group.IsIndirect() && listed.insert(group.GetID()).second)
            if (const auto copy = copies.find(group.GetID()); copy != copies.end())
                found.push_back(copy->second);
    return found;
}

// Returns the rule that applies the same categories at the same event, and makes it when there is none.
static GADict findUsageRule(std::vector<GADict> &known, const GADict &config, const GADict &rule, GACloneStrategy &strategy)
{
    // The layers of the rules are ignored in the comparison, because they are what the caller is
    // about to extend.
    const auto last = limitCandidates(known.begin(), known.end());
    const auto equal = std::find_if(
        known.begin(), last, [&rule](const GADict &other) { return IsEquivalent(other, rule, {.ignoredKeys = {kNameOCGs}}); });
    if (equal != last)
        return *equal;
    // The new rule starts without layers, and addRules makes that list. It also joins the known
    // rules, so that a later source rule for the same event and categories can find it.
    known.push_back(
        {{kNameEvent, strategy.Clone(rule.Get(kNameEvent))}, {kNameCategory, strategy.Clone(rule.Get(kNameCategory))}});
    GetOrCreateArray(config, kNameAS).Append(known.back());
    return known.back();
}

// New layers keep their rules for printing and viewing, their locks, and the layers that they exclude.
static void addRules(const Copies &copies, const GADict &from, const GADict &to, GACloneStrategy &strategy)
{
    GAVisitedSet visited;
    std::vector<GADict> known = GetDicts(to.Get(kNameAS));
    for (const GADict &rule : GetDicts(from.Get(kNameAS))) {
        if (!visited.Enter(rule))
            continue;
        // A rule that concerns matched layers only has nothing to add, so no empty rule is made
        // for it.
        const std::vector<GAObject> groups = findCopies(rule.Get(kNameOCGs), copies);
        if (groups.empty())
            continue;
        GAArray list = GetOrCreateArray(findUsageRule(known, to, rule, strategy), kNameOCGs);
        for (const GAObject &group : groups)
            list.Append(group);
    }
    for (const GAObject &group : findCopies(from.Get(kNameLocked), copies))
        GetOrCreateArray(to, kNameLocked).Append(group);
    // A set of mutually exclusive layers is cloned whole as soon as one of its layers is new,
    // including those that were matched.
    for (const GAObject &exclusive : GetElements(from.Get(kNameRBGroups)))
        if (visited.Enter(exclusive) && !findCopies(exclusive, copies).empty())
            GetOrCreateArray(to, kNameRBGroups).Append(strategy.Clone(exclusive));
}

static void addLayers(const std::vector<NewLayer> &layers, const GOOCConfig &from, GOOCConfig to, GACloneStrategy &strategy)
{
    if (layers.empty())
        return;
    std::set<GAObjectID> ordered;
    collectGroups(from.ReadOrderTree(), ordered);
    const GOOCStates sourceStates(from);
    // Read before anything is written. The copies are in none of the target's lists yet, so only
    // the base state decides about them here.
    const GOOCStates presentStates(to);
    std::vector<std::pair<GOOCGroup, bool>> states;
    Copies copies;
    for (const NewLayer &layer : layers) {
        copies.emplace(layer.source.dictionary.GetID(), layer.copy.dictionary);
        if (ordered.contains(layer.source.dictionary.GetID()))
            to.AddToOrder(layer.copy);
        // A layer goes without a state only if both configurations leave it unchanged. Default
        // configurations never do, so there each new layer is handed on with its state.
        if (!sourceStates.LeavesUnchanged(layer.source) || !presentStates.LeavesUnchanged(layer.copy))
            states.emplace_back(layer.copy, sourceStates.IsOn(layer.source));
    }
    to.SetGroupStates(states);
    addRules(copies, from.dictionary, to.dictionary, strategy);
}

void CopyLayers(const GADoc &source, const GADoc &target, GACloneStrategy &strategy)
{
    const auto from = GOOCProperties::Find(source);
    if (!from)
        return;
    GOOCProperties to = GOOCProperties::FindOrCreate(target);
    // Must be asked before copyGroups, which adds layers itself.
    const bool hadLayers = !to.GetGroups().empty();
    const std::vector<NewLayer> added = copyGroups(*from, to, hadLayers, strategy);
    const GOOCConfig standard = to.GetDefaultConfig();
    // A default configuration that was just made is empty and has nothing to preserve, so the
    // source's one is copied whole. Otherwise only the new layers are merged into it.
    if (hadLayers || standard.dictionary.GetCount() > 0)
        addLayers(added, from->GetDefaultConfig(), standard, strategy);
    else
        CopyEntries(from->GetDefaultConfig().dictionary, standard.dictionary, strategy);
    // Read once before the loop, so configurations added in the loop aren't compared with later
    // ones of the source.
    std::vector<GOOCConfig> known = to.GetAlternateConfigs();
    const auto last = limitCandidates(known.begin(), known.end());
    int compared = 0;
    for (const GOOCConfig &config : from->GetAlternateConfigs()) {
        // From the 101st source configuration on, the search range is empty and the configuration
        // is added as a new one. This bounds the work to 100 times 100 comparisons.
        const auto first = compared++ < mostCandidates ? known.begin() : last;
        const auto equal = std::find_if(first, last, [&config](const GOOCConfig &other) {
            // These three entries name particular layers, and addLayers merges them.
            return IsEquivalent(other.dictionary, config.dictionary, {.ignoredKeys = {kNameOrder, kNameON, kNameOFF}});
        });
        if (equal != last)
            addLayers(added, config, *equal, strategy);
        else
            to.AddConfig(GADict(strategy.Clone(config.dictionary)));
    }
}
