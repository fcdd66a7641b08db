/*
 * Makes list items on demand; a number outside 0 to m_count - 1 gives null without calling
 * m_makeItem.
 */
#include "supportkit/base/lists.h"

ObjectList::ObjectList(std::shared_ptr<BaseFrameworkEnvironment> environment, int count, MakeItem makeItem)
    : FrameworkObject(std::move(environment)), m_count(count), m_makeItem(std::move(makeItem))
{
}

QObject *ObjectList::at(int index) const
{
    return index >= 0 && index < m_count ? m_makeItem(index) : nullptr;
}
