/*
 * Flattens a number tree into a sorted map and builds a new tree from such a map. Reading gathers
 * the leaves with an explicit stack, which serves name trees as well. Writing works from the
 * bottom up: pairs are grouped into leaves, and leaves into nodes, until the rest fits into the
 * root. It relies on the order of the map, as the limits of a node are taken from its first and
 * last element.
 */
#include "pdf/document/number_tree.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/document.h"

#include <span>

std::vector<GAArray> FindTreeLeaves(const GADict &root, GNameAtom key)
{
    std::vector<GAArray> leaves;
    // In damaged files a tree may contain itself.
    GAVisitedSet entered;
    std::vector<GADict> waiting{root};
    while (!waiting.empty()) {
        // The node added last is taken first, so the kids of a node are visited from the last to
        // the first.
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

// The first value met for a number stays. For duplicates this is the earlier pair within a leaf,
// but among sibling leaves the one in the later leaf. A key at the end without a value is ignored.
std::map<int, GAObject> ReadNumberTree(const GADict &root)
{
    std::map<int, GAObject> entries;
    for (const GAArray &pairs : FindTreeLeaves(root, kNameNums))
        for (int i = 0; i + 1 < pairs.GetCount(); i += 2)
            if (const GAObject key = pairs.Get(i); key.GetType() == GAType::Number)
                entries.emplace(key.GetInteger(), pairs.Get(i + 1));
    return entries;
}

// A pair of a leaf or a kid of a node, with the range of its numbers.
struct TreeElement
{
    std::vector<GAObject> objects;
    int first;
    int last;
};

static GAArray joinElements(std::span<const TreeElement> elements)
{
    GAArray array;
    for (const TreeElement &element : elements)
        for (const GAObject &object : element.objects)
            array.Append(object);
    return array;
}

static constexpr std::size_t kMostElements = 100;

// Returns the nodes that hold these elements under the key.
static std::vector<TreeElement> makeNodes(const GADoc &document, GNameAtom key, std::span<const TreeElement> elements)
{
    // Leaves room for numbers that are inserted later.
    static constexpr std::size_t kUsualElements = 51;
    std::vector<TreeElement> nodes;
    while (!elements.empty()) {
        // A node is split off only while more than 100 elements remain, so the last one gets at
        // least 50. Thus 101 elements give nodes of 51 and 50, and 120 give 51 and 69.
        const auto own = elements.first(elements.size() > kMostElements ? kUsualElements : elements.size());
        elements = elements.subspan(own.size());
        const int first = own.front().first;
        const int last = own.back().last;
        const GADict node{{kNameLimits, GAArray::Of({first, last})}, {key, joinElements(own)}};
        nodes.push_back({{document.AddIndirect(node)}, first, last});
    }
    return nodes;
}

void WriteNumberTree(GADict root, const std::map<int, GAObject> &entries)
{
    std::vector<TreeElement> level;
    for (const auto &[number, value] : entries)
        level.push_back({{number, value}, number, number});
    GNameAtom key = kNameNums;
    // Up to 100 entries go straight into the root. With 5000, one round makes 98 leaves, and the
    // root gets them as kids.
    for (; level.size() > kMostElements; key = kNameKids)
        level = makeNodes(root.GetDocument(), key, level);
    // The root may have had the other form before. Kids left beside new pairs would bring old
    // entries back on reading.
    for (const GNameAtom old : {kNameKids, kNameLimits, kNameNums})
        root.Remove(old);
    root.Put(key, joinElements(level));
}
