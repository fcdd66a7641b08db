/*
 * Visits what a root leads to, using a work list as a stack. Each round takes the value on top,
 * drops it if it was entered before, visits it and pushes the entries that the visitor accepts.
 * The visitor may thus be asked about the same object several times.
 */
#include "pdf/objects/visit.h"

#include "pdf/objects/containers.h"

#include <algorithm>

void GAVisitor::Walk(const GAObject &root)
{
    GAVisitedSet visited;
    std::vector<GAObject> waiting{Substitute(root)};
    while (!waiting.empty()) {
        const GAObject container = std::move(waiting.back());
        waiting.pop_back();
        if (!visited.Enter(container))
            continue;
        Visit(container);
        const std::size_t first = waiting.size();
        const auto offer = [&](GNameAtom key, const GAObject &met) {
            if (const GAObject value = Substitute(met); Enter(container, key, value))
                waiting.push_back(value);
        };
        for (const GAObject &element : GetElements(container))
            offer({}, element);
        if (container.GetType() >= GAType::Dict) {
            const GADict dict(container);
            GNameAtom key;
            // The length of a stream belongs to the file, not to the object.
            for (GADictIterator keys(dict); keys.NextKey(key);)
                if (container.IsDict() || key != kNameLength)
                    offer(key, dict.Get(key));
        }
        // The last value pushed is taken first, so new entries A, B, C are turned into C, B, A.
        std::reverse(waiting.begin() + first, waiting.end());
    }
}
