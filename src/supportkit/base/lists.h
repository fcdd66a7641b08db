#pragma once

#include "supportkit/base/framework_object.h"

#include <functional>

// ConnectionList, JobList and their kin. Every item is made when it is asked for, and belongs to whoever asked.
class ObjectList : public FrameworkObject
{
    Q_OBJECT
    Q_PROPERTY(int length READ getCount)
    Q_CLASSINFO("getCount", "The number of items; the same as the property length.")
    Q_CLASSINFO("at", "The item with that number, counted from 0; null beyond the end.")
    Q_CLASSINFO("getItem", "The same as at.")
public:
    using MakeItem = std::function<FrameworkObject *(int index)>;
    ObjectList(std::shared_ptr<BaseFrameworkEnvironment> environment, int count, MakeItem makeItem);

    Q_INVOKABLE int getCount() const { return m_count; }
    Q_INVOKABLE QObject *at(int index) const;
    Q_INVOKABLE QObject *getItem(int index) const { return at(index); }

private:
    const int m_count;
    const MakeItem m_makeItem;
};

// A list over copies of `items`; `make` turns one of them into an object.
template<class Items, class Make>
ObjectList *makeObjectList(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const Items &items, Make make)
{
    return new ObjectList(environment, int(items.size()), [items, make](int index) { return make(items[index]); });
}
