/*
 * Implements the dictionary object that scripts create. Entries live in a list that keeps their
 * order, and a hash maps a text made from each key to its place in that list. Calls come in
 * through use, which sorts them into items, compare mode, methods and renaming of keys. Both
 * containers must change together, and the compare mode must not change while there are entries,
 * because the texts in the hash depend on it.
 */
#include "vbscript/builtins.h"

#include <QLocale>

#include <list>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// "Scripting.Dictionary". Keys keep the order in which they came; the number 1 and the text "1" are different keys.
class Dictionary : public Object
{
public:
    ~Dictionary() override { removeAll(); }

    QString typeName() const override { return u"Dictionary"_s; }
    Value use(const QString &member, Use how, const Cells &arguments) override;
    Cell storage(const QString &member, const Cells &arguments) override;
    // Going through a dictionary yields its keys, not its items.
    std::vector<Value> items() const override { return column(&Entry::key); }

private:
    struct Entry
    {
        Value key;
        Value item;
    };
    using Position = std::list<Entry>::iterator;

    Value useItemOfKey(Use how, const Cells &arguments);
    Value useCompareMode(Use how, const Cells &arguments);
    Value callMethod(const QString &name, const Cells &arguments);
    void changeKey(const Value &key, const Value &newKey);
    Position add(const Value &key, const Value &item);
    Position take(const Value &key);
    void removeAll();
    std::vector<Value> column(Value Entry::*part) const;
    QString identity(const Value &key) const;

    // A list, because its iterators stay valid while other entries come and go; m_positions stores
    // them.
    std::list<Entry> m_entries;
    QHash<QString, Position> m_positions;
    // 0 compares texts exactly; another value ignores case.
    qint32 m_compareMode = 0;
};

Value Dictionary::use(const QString &member, Use how, const Cells &arguments)
{
    if (member.isEmpty() || member == u"item"_s)
        return useItemOfKey(how, arguments);
    if (member == u"comparemode"_s)
        return useCompareMode(how, arguments);
    if (how == Use::Get)
        return callMethod(member, arguments);
    // Reads have been handled above, so what is left is a write, and only Key can still be
    // written. Its arguments are the old key and then the new one.
    if (member != u"key"_s)
        fail(Error::NoSuchMember, member);
    requireArguments(arguments, 2);
    changeKey(*arguments[0], *arguments[1]);
    return {};
}

Cell Dictionary::storage(const QString &member, const Cells &arguments)
{
    if (!member.isEmpty() || arguments.size() != 1)
        return {};
    const auto found = m_positions.constFind(identity(*arguments[0]));
    // The cell points at the item inside the entry, so it is valid only while the entry is in the
    // list. Unlike useItemOfKey, this adds nothing for a missing key.
    return found == m_positions.constEnd() ? Cell() : Cell(Cell(), &(*found)->item);
}

// A missing key is added even when its item is only read.
Value Dictionary::useItemOfKey(Use how, const Cells &arguments)
{
    // A write brings the new value as a second argument after the key.
    requireArguments(arguments, how == Use::Get ? 1 : 2);
    const auto found = m_positions.constFind(identity(*arguments[0]));
    const Position entry = found != m_positions.constEnd() ? *found : add(*arguments[0], {});
    if (how != Use::Get)
        entry->item = storable(*arguments[1]);
    // The caller gets a copy of an array, so that "d(key)(0) = 1" leaves the dictionary as it is.
    return storable(entry->item);
}

Value Dictionary::useCompareMode(Use how, const Cells &arguments)
{
    if (how != Use::Get) {
        const qint32 mode = toInteger(*arguments.back());
        // The index holds texts made under the old mode, so a new mode is accepted only while the
        // dictionary is empty. Setting the current mode again is always possible.
        if (mode < 0 || (mode != m_compareMode && !m_entries.empty()))
            fail(Error::InvalidArgument);
        m_compareMode = mode;
    }
    return numberAs(Type::Long, m_compareMode);
}

Value Dictionary::callMethod(const QString &name, const Cells &arguments)
{
    static const QHash<QString, size_t> argumentCounts{{u"count"_s, 0},  {u"keys"_s, 0},   {u"items"_s, 0}, {u"removeall"_s, 0},
                                                       {u"exists"_s, 1}, {u"remove"_s, 1}, {u"add"_s, 2}};
    // The table limits the names that go on from here. The last else below relies on it: a name
    // added to the table without its own branch would empty the dictionary.
    if (!argumentCounts.contains(name))
        fail(Error::NoSuchMember, name);
    requireArguments(arguments, argumentCounts.value(name));
    if (name == u"count"_s)
        return numberAs(Type::Long, double(m_entries.size()));
    if (name == u"keys"_s)
        return ArrayData::fromValues(column(&Entry::key));
    if (name == u"items"_s)
        return ArrayData::fromValues(column(&Entry::item));
    if (name == u"exists"_s)
        return m_positions.contains(identity(*arguments[0]));
    if (name == u"add"_s)
        add(*arguments[0], *arguments[1]);
    else if (name == u"remove"_s)
        m_entries.erase(take(*arguments[0]));
    else
        removeAll();
    return {};
}

void Dictionary::changeKey(const Value &key, const Value &newKey)
{
    const QString newIdentity = identity(newKey);
    // Both failures, here and in take, come before the first change. A new key with the same
    // identity is allowed, so with compare mode 1 "a" can be renamed to "A".
    if (newIdentity != identity(key) && m_positions.contains(newIdentity))
        fail(Error::DuplicateKey);
    const Position entry = take(key);
    // The entry stays where it is in the list, so a renamed key keeps its place in the order.
    entry->key = newKey;
    m_positions.insert(newIdentity, entry);
}

Dictionary::Position Dictionary::add(const Value &key, const Value &item)
{
    const QString name = identity(key);
    if (m_positions.contains(name))
        fail(Error::DuplicateKey);
    // The list returns the position of the new last entry, and the hash stores it under the key's
    // identity.
    return *m_positions.insert(name, m_entries.insert(m_entries.end(), {key, storable(item)}));
}

// Takes the key out of the index; its entry stays in the list.
Dictionary::Position Dictionary::take(const Value &key)
{
    const QString name = identity(key);
    if (!m_positions.contains(name))
        fail(Error::ElementNotFound);
    return m_positions.take(name);
}

void Dictionary::removeAll()
{
    // The values are moved out first and disposed of last, so that both containers are already
    // empty if releasing an object leads back to this dictionary.
    std::vector<Value> values;
    for (Entry &entry : m_entries) {
        values.push_back(std::move(entry.key));
        values.push_back(std::move(entry.item));
    }
    m_entries.clear();
    m_positions.clear();
    dispose(std::move(values));
}

std::vector<Value> Dictionary::column(Value Entry::*part) const
{
    std::vector<Value> values;
    for (const Entry &entry : m_entries)
        values.push_back(storable(entry.*part));
    return values;
}

// A text that is equal for equal keys. Its first letter tells the kind of key.
QString Dictionary::identity(const Value &key) const
{
    if (key.is<Array>())
        fail(Error::InvalidArgument);
    // Objects are told apart by address, not by content.
    if (key.isObject())
        return 'o' + QString::number(quintptr(key.as<platform::DispatchPtr>().get()));
    if (key.is<Null>())
        return u"null"_s;
    // Empty is treated as a text here, not as the number 0.
    if (key.is<QString>() || key.is<Empty>())
        return 't' + (m_compareMode == 0 ? toText(key) : toText(key).toCaseFolded());
    // The shortest digits that read back as the same double keep different numbers apart, while a
    // whole 1 and a floating-point 1 both become "#1". The text "1" becomes "t1".
    return '#' + QString::number(toNumber(key), 'g', QLocale::FloatingPointShortest);
}

} // namespace

platform::DispatchPtr makeDictionary()
{
    return std::make_shared<Dictionary>();
}

} // namespace vbs
