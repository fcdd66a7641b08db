// Arrays, and how values that hold other values are copied and destroyed.
#include "vbscript/value.h"

#include "vbscript/stop_scope.h"

#include <algorithm>

namespace vbs {

namespace {

// The limit is 16,777,216 items over all dimensions together, so 5000 by 5000 is too many.
constexpr qint64 maxItems = 16 * 1024 * 1024;
constexpr int maxCopiedNesting = 100;

size_t itemCount(const std::vector<int> &sizes)
{
    qint64 count = sizes.empty() ? 0 : 1;
    for (const int size : sizes) {
        if (size < 0)
            fail(Error::SubscriptOutOfRange);
        count *= size;
        // Checking after each factor keeps the product from overflowing: at most 16,777,216 times
        // the largest int, which fits in 64 bits.
        requireItemCount(count);
    }
    return size_t(count);
}

Array deepCopy(const ArrayData &array, int depth)
{
    if (depth > maxCopiedNesting)
        fail(Error::OutOfMemory);
    stopIfRequested();
    // This copies the items, but an inner array is a shared pointer and would still be the same
    // array. The loop below gives the copy its own.
    auto copy = std::make_shared<ArrayData>(array);
    copy->isFixed = false;
    for (Value &item : copy->items)
        if (item.is<Array>())
            item = deepCopy(*item.as<Array>(), depth + 1);
    return copy;
}

} // namespace

void requireItemCount(qint64 items)
{
    stopIfRequested();
    if (items > maxItems)
        fail(Error::OutOfMemory);
}

ArrayData::~ArrayData()
{
    // Left to the vector, a long chain of nested arrays would be destroyed by recursion and could
    // exhaust the stack.
    dispose(std::move(items));
}

Array ArrayData::make(std::vector<int> sizes)
{
    auto array = std::make_shared<ArrayData>();
    array->items.resize(itemCount(sizes));
    array->sizes = std::move(sizes);
    return array;
}

Array ArrayData::fromValues(std::vector<Value> values)
{
    auto array = std::make_shared<ArrayData>();
    // The size must be read before the values are moved away.
    array->sizes = {int(values.size())};
    array->items = std::move(values);
    return array;
}

void ArrayData::resize(std::vector<int> newSizes)
{
    // Only the last dimension may change. It weighs most in position, so the items that remain
    // keep their places: from {3,4} to {3,5}, the first 12 stay and 3 are added.
    if (newSizes.size() != sizes.size() || !std::equal(sizes.begin(), sizes.end() - 1, newSizes.begin()))
        fail(Error::SubscriptOutOfRange);
    // itemCount fails before anything is changed, so a refused size leaves the array as it was.
    items.resize(itemCount(newSizes));
    sizes = std::move(newSizes);
}

size_t ArrayData::position(const std::vector<int> &indexes) const
{
    if (indexes.size() != sizes.size() || sizes.empty())
        fail(Error::SubscriptOutOfRange);
    size_t position = 0;
    for (size_t i = sizes.size(); i-- > 0;) {
        if (indexes[i] < 0 || indexes[i] >= sizes[i])
            fail(Error::SubscriptOutOfRange);
        // The first index runs fastest. With sizes {3,4}, the indexes {1,2} give 2, then 2 * 3 + 1
        // = 7.
        position = position * size_t(sizes[i]) + size_t(indexes[i]);
    }
    return position;
}

Value storable(Value value)
{
    if (!value.is<Array>())
        return value;
    // With a count of 1, this value is the array's only holder and can be stored without a copy.
    // Otherwise a copy keeps later changes from showing in the other holders.
    if (value.as<Array>().use_count() > 1)
        return deepCopy(*value.as<Array>(), 0);
    value.as<Array>()->isFixed = false;
    return value;
}

// The outermost call destroys everything in a loop; the calls that this causes only add to its list.
void dispose(std::vector<Value> values)
{
    thread_local std::vector<std::vector<Value>> *pending = nullptr;
    if (pending) {
        pending->push_back(std::move(values));
        return;
    }
    std::vector<std::vector<Value>> batches;
    pending = &batches;
    values.clear();
    while (!batches.empty()) {
        // The batch is moved out before it is cleared, because clearing can add to batches and
        // move its contents in memory.
        values = std::move(batches.back());
        batches.pop_back();
        values.clear();
    }
    // batches ends with this call, so the pointer must not outlive it; the next call on this
    // thread starts a list of its own.
    pending = nullptr;
}

} // namespace vbs
