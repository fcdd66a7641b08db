#include "pdf/document/number_tree.h"

#include "pdf/objects/containers.h"

std::vector<GAArray> FindTreeLeaves(const GADict &root, GNameAtom key)
{
    std::vector<GAArray> leaves;
    // In damaged files a tree may contain itself.
    GAVisitedSet entered;
    std::vector<GADict> waiting{root};
    while (!waiting.empty()) {
        const GADict node = waiting.back();
        waiting.pop_back();
        const auto kids = node.FindArray(kNameKids);
        const auto pairs = node.FindArray(key);
        if (kids && entered.Enter(*kids))
            for (const GAObject &kid : GetElements(*kids))
                if (kid.IsDict() && entered.Enter(kid))
                    waiting.emplace_back(kid);
        if (pairs)
            leaves.push_back(*pairs);
    }
    return leaves;
}

std::map<int, GAObject> ReadNumberTree(const GADict &root)
{
    std::map<int, GAObject> entries;
    for (const GAArray &pairs : FindTreeLeaves(root, kNameNums))
        for (int i = 0; i + 1 < pairs.GetCount(); i += 2)
            if (const GAObject key = pairs.Get(i); key.GetType() == GAType::Number)
                entries.emplace(key.GetInteger(), pairs.Get(i + 1));
    return entries;
}

void WriteNumberTree(GADict root, const std::map<int, GAObject> &entries)
{
    GAArray pairs;
    for (const auto &[key, value] : entries) {
        pairs.Append(key);
        pairs.Append(value);
    }
    root.Remove(kNameKids);
    root.Remove(kNameLimits);
    root.Put(kNameNums, pairs);
}
