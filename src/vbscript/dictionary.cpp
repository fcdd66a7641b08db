#include "vbscript/builtins.h"

namespace vbs {

namespace {

// "Scripting.Dictionary". Keys keep the order in which they came; the number 1 and the text "1" are two of them.
class Dictionary : public platform::Dispatch
{
public:
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override;

private:
    QString identity(const QVariant &key) const;
    qsizetype position(const QVariant &key) const;
    void add(const QVariant &key, const QVariant &item);
    void remove(qsizetype position);

    QVariantList m_keys, m_items;
    QHash<QString, qsizetype> m_positions;
    bool m_ignoresCase = false;
};

QVariant Dictionary::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    const QString name = member.toLower();
    if (name == "count" || name == "length")
        return m_keys.size();
    if (name == "keys")
        return m_keys;
    if (name == "items")
        return m_items;
    if (name == "removeall") {
        m_keys.clear();
        m_items.clear();
        m_positions.clear();
        return {};
    }
    if (name == "comparemode") {
        if (access == Set)
            m_ignoresCase = arguments.last().toInt() == 1;
        return int(m_ignoresCase);
    }
    if (arguments.size() != 1 + (access == Set || name == "add"))
        fail(450);
    const QVariant &key = arguments.first();
    if (name == "at") // for loops
        return m_keys.value(key.toInt());
    const qsizetype place = position(key);
    if (name == "exists")
        return place >= 0;
    if (name == "add") {
        if (place >= 0)
            fail(457);
        add(key, arguments[1]);
        return {};
    }
    if (name == "remove") {
        if (place < 0)
            fail(32811);
        remove(place);
        return {};
    }
    if (!name.isEmpty() && name != "item")
        fail(438);
    if (place < 0)
        add(key, {}); // also when it is only read
    QVariant &item = m_items[place < 0 ? m_items.size() - 1 : place];
    if (access == Set)
        item = arguments[1];
    return item;
}

QString Dictionary::identity(const QVariant &key) const
{
    const Value value = fromVariant(key);
    const QString text = toText(value);
    return (value.is<QString>() ? 't' : 'n') + (m_ignoresCase ? text.toLower() : text);
}

qsizetype Dictionary::position(const QVariant &key) const
{
    return m_positions.value(identity(key), -1);
}

void Dictionary::add(const QVariant &key, const QVariant &item)
{
    m_positions.insert(identity(key), m_keys.size());
    m_keys.append(key);
    m_items.append(item);
}

void Dictionary::remove(qsizetype position)
{
    m_positions.remove(identity(m_keys[position]));
    m_keys.removeAt(position);
    m_items.removeAt(position);
    for (qsizetype &other : m_positions)
        other -= other > position;
}

} // namespace

platform::DispatchPtr makeDictionary()
{
    return std::make_shared<Dictionary>();
}

} // namespace vbs
