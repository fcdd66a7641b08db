/*
 * Keeps the shared texts in a map and mirrors them in an XML file. The file is read once, on
 * construction; setValue changes just the map and counts the change, and save writes a copy of the
 * map when the count differs from that of the last write. Separate mutexes guard the map, the
 * writing and the scopes that scripts lease, so a slow write holds up neither readers nor leases.
 */
#include "supportkit/environment/user_global_data.h"

#include "corekit/problems/alert_manager.h"
#include "corekit/text/cdata_fixer.h"
#include "corekit/xml/xml_node.h"

#include <QFile>

using namespace Qt::StringLiterals;

using ZECore::CDATAFixer;
using ZECore::XmlNode;

UserGlobalData::UserGlobalData(const QString &path) : m_path(path)
{
    read();
}

void UserGlobalData::read()
{
    QString error;
    const auto document = XmlNode::load(m_path, &error);
    if (!document && error.isEmpty())
        return;
    if (!document) {
        const QString aside = m_path + u".bad"_s;
        // QFile::rename doesn't overwrite, so a file that was set aside earlier has to go first.
        QFile::remove(aside);
        const bool moved = QFile::rename(m_path, aside);
        const QString text = moved ? u"The data that scripts share can't be read; it was set aside as '%1'"_s
                                   : u"The data that scripts share can't be read from '%1'"_s;
        // Scripts may number orders with it, and begin at one again now.
        ZECore::AlertManager::instance().addTrouble(m_path, {ZECore::LogType::Error, text, moved ? aside : m_path});
        return;
    }
    for (const XmlNode &field : document->children) {
        const QString value = field.attribute(u"value"_s);
        const bool isEscaped = field.attribute(u"escaped"_s) == u"yes";
        m_values.insert({field.attribute(u"scope"_s), field.attribute(u"tag"_s)},
                        isEscaped ? CDATAFixer::decodeCDATASection(value) : value);
    }
}

QString UserGlobalData::value(const QString &scope, const QString &tag) const
{
    const std::lock_guard lock(m_mutex);
    return m_values.value({scope, tag});
}

void UserGlobalData::setValue(const QString &scope, const QString &tag, const QString &value)
{
    const std::lock_guard lock(m_mutex);
    const Key key(scope, tag);
    // A missing key reads as an empty text, so removing what isn't there counts as no change and
    // causes no write.
    if (m_values.value(key) == value)
        return;
    if (value.isEmpty())
        m_values.remove(key);
    else
        m_values.insert(key, value);
    ++m_changes;
}

bool UserGlobalData::save()
{
    // Taken before the copy is made: a caller that has waited here sees the newest count, and
    // returns at once if the write before it included its changes.
    const std::lock_guard saving(m_saving);
    std::unique_lock lock(m_mutex);
    const quint64 changes = m_changes;
    const QMap<Key, QString> values = m_values;
    lock.unlock();
    if (changes == m_savedChanges)
        return true;
    if (!write(values))
        return false;
    // Keeps the count that belongs to the copy, not the present one. If a change raises m_changes
    // from 5 to 6 during the write, 5 is stored and the next save writes again.
    m_savedChanges = changes;
    return true;
}

bool UserGlobalData::write(const QMap<Key, QString> &values) const
{
    XmlNode root{.name = u"UserGlobalData"_s};
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        XmlNode &field = root.add(u"globaldatafield"_s);
        field.setAttribute(u"scope"_s, entry.key().first).setAttribute(u"tag"_s, entry.key().second);
        // Scripts may part the items of a list by a character that XML can't hold.
        if (CDATAFixer::isNeededFor(entry.value()))
            field.setAttribute(u"value"_s, CDATAFixer::encodeCDATASection(entry.value())).setAttribute(u"escaped"_s, u"yes"_s);
        else
            field.setAttribute(u"value"_s, entry.value());
    }
    return root.save(m_path);
}

ZECore::Lease UserGlobalData::lock(const QString &scope, std::stop_token stop)
{
    std::unique_lock lock(m_locks->mutex);
    // The wait returns the value of its condition, so false means that a stop was requested while
    // the scope was still taken.
    if (!m_locks->freed.wait(lock, stop, [&] { return !m_locks->scopes.contains(scope); }))
        return {};
    m_locks->scopes.insert(scope);
    return ZECore::Lease([locks = m_locks, scope] {
        const std::lock_guard lock(locks->mutex);
        locks->scopes.remove(scope);
        // Wakes all, since the waiters may want different scopes and a single call could reach one
        // whose scope is still taken.
        locks->freed.notify_all();
    });
}
