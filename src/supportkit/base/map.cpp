/*
 * Keeps pairs in m_map for lookup and in m_entries for their order; a prefix put again moves to
 * the end.
 */
#include "supportkit/base/map.h"

Map::Map(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SMap &map)
    : FrameworkObject(std::move(environment)), m_map(map)
{
}

void Map::put(const QString &prefix, const QString &uri)
{
    m_map.put(prefix, uri);
    m_entries.removeIf([&](const auto &entry) { return entry.first == prefix; });
    m_entries.append({prefix, uri});
}
