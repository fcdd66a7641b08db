/*
 * Merges the designer's built-in preference document and the server's XML into one list of groups,
 * keeps the user's edits in it and checks them. The constructor reads both documents; from then on
 * setValue() changes entries in place, and the difference between an entry's current value and the
 * one first read drives the fault checks, the restart questions and the output. Results leave by
 * two ways: serverXml() builds a document of changed server entries, and store() writes settings
 * on this side. Keys tie it all together, since entries are looked up by key in the shared group
 * list.
 */
#include "designer/shell/preferences.h"

#include "corekit/log/languages.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/languages.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "platform/secrets.h"

#include <QStorageInfo>
#include <QTime>
#include <QValidator>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLKey, ZECore::XmlNode, ZECore::XMLValues;
namespace ports = ZECore::ports;

namespace Pictora {

namespace {

const QString cleanUpTimeKey = u"ApplicationData/RunCleanupStartingAt"_s;
// Limits in megabytes, which faultOfDiskLimit() compares with the size of the disk that holds the
// data.
const QStringList diskLimitKeys{u"Processing/StopIfFreeDiskSpace"_s, u"ProblemAlerts/AlertIfFreeDiskSpace"_s};
const QString wordingElement = u"Wording"_s;

// The map holds functions, not names, so a name is fetched at the time of the call. An unknown
// role gives the product's name.
QString editionName(const QString &role)
{
    static const QHash<QString, QString (*)()> names{
        {u"product"_s, EnvManager::displayName},          {u"company"_s, EnvManager::displayCompany},
        {u"designer"_s, EnvManager::displayDesignerName}, {u"server"_s, EnvManager::displayServerName},
        {u"watchdog"_s, EnvManager::displayWatchdogName},
    };
    return names.value(role, EnvManager::displayName)();
}

// The text of an attribute in the user's language, filled with the names of this edition.
QString shownText(const XmlNode &node, const QString &attribute, const char *context)
{
    // The attribute spells a line break as a backslash and an n. It must become a real one before
    // the lookup, because the translation is found by the converted text.
    QString text = GuiLib::translateWithContext(context, node.attribute(attribute).replace("\\n"_L1, "\n"_L1));
    int number = 0;
    // Roles fill the placeholders by position, after translation, so a translation may reorder
    // them. With "server;product" in the Arguments attribute, %1 becomes the server's name and %2
    // the product's.
    for (const QString &role : node.attribute(attribute + u"Arguments"_s).split(u';', Qt::SkipEmptyParts))
        text.replace(u'%' + QString::number(++number), editionName(role));
    return text;
}

bool isForOtherPlatform(const XmlNode &node)
{
    // Only the Mac's mark excludes a node; one without a platform attribute is kept.
    return node.attribute(XMLKey::UP_PLATFORM) == XMLValues::UP_PLATFORM_MAC;
}

// The choice of languages depends on what is installed, so it is built here as "enum:" and the
// names joined by semicolons, instead of being taken from the document.
QString typeOf(const XmlNode &entry)
{
    if (entry.attribute(XMLKey::UP_QSETTINGSKEY) == XMLValues::UP_UI_LANGUAGE)
        return u"enum:"_s + ZECore::installedLanguages().join(u';');
    return entry.attribute(XMLKey::UP_TYPE);
}

Preference preferenceOf(const XmlNode &entry, bool isOurs)
{
    const QString key = entry.attribute(XMLKey::UP_QSETTINGSKEY);
    // For our own preferences the document's text is just the default for a setting that isn't
    // stored yet. For the server's, the text is the current value.
    const QString value = isOurs ? GuiLib::readDesignerSetting(key, entry.text).toString() : entry.text;
    const QString masterValues = entry.attribute(XMLKey::DEPENDENCYVALUE);
    Preference preference;
    preference.definition.tag = key;
    preference.definition.name = shownText(entry, XMLKey::UP_NAME, "PropertyTagName");
    preference.definition.toolTip = shownText(entry, XMLKey::UP_TOOLTIP, "PropertyTooltip");
    preference.definition.type = typeOf(entry);
    preference.definition.editors = entry.attribute(XMLKey::UP_EDITOR);
    preference.definition.value = value;
    // A dependency without master values is dropped, since there would be nothing to compare the
    // master with.
    preference.definition.dependsOn = masterValues.isEmpty() ? QString() : entry.attribute(XMLKey::DEPENDENCY);
    preference.definition.dependsValue = masterValues;
    // Both values start equal, so a freshly read preference doesn't count as changed.
    preference.before = value;
    preference.isOurs = isOurs;
    preference.restartsServer = entry.attribute(XMLKey::UP_REQUIRESOSTRELRESTART) == XMLValues::YES;
    preference.restartsUs = entry.attribute(XMLKey::UP_REQUIRESTIDEWELLRESTART) == XMLValues::YES;
    preference.needs = entry.attribute(XMLKey::UP_REQUIRESNOTEMPTY).split(u';', Qt::SkipEmptyParts);
    return preference;
}

// Tells whether the value passes the validator of its type. Types without a validator and those
// not edited inline always pass.
bool fitsItsCell(const Preference &preference)
{
    const GuiLib::IProperty property(preference.definition, nullptr);
    const std::unique_ptr<QValidator> validator = property.makeValidator();
    QString value = property.value();
    int position = 0;
    if (!validator || property.editor() != "inline"_L1)
        return true;
    // Emptiness is decided by type, before the validator is asked: a number needs digits, anything
    // else may be left empty.
    if (value.isEmpty())
        return property.type() != "number"_L1;
    // Intermediate input is refused too. In a range from 10 to 99, a "5" could still become "50"
    // while typing, but it isn't a value to keep.
    return validator->validate(value, position) == QValidator::Acceptable;
}

} // namespace

// The order matters. Our document is read first so that its entries win, rewording needs the
// server's entries in place, and empty groups can go only when nothing more will be added. If the
// server's XML can't be parsed, our preferences alone remain.
Preferences::Preferences(const QString &serverXml) : m_server(XmlNode::parse(serverXml.toUtf8()).value_or(XmlNode()))
{
    const XmlNode ours = XmlNode::load(u":/preferences/designer.xml"_s).value_or(XmlNode());
    read(ours, true);
    read(m_server, false);
    reword(ours);
    m_groups.removeIf([](const PreferenceGroup &group) { return group.preferences.isEmpty(); });
}

// A preference that we have ourselves stays ours, whatever the server's document says.
void Preferences::read(const XmlNode &document, bool isOurs)
{
    for (const XmlNode &node : document.children) {
        if (isForOtherPlatform(node))
            continue;
        // This reference points into m_groups and holds only until the next group is appended. The
        // inner loop adds to the group's own list, so it stays valid there.
        PreferenceGroup &group = groupFor(node);
        for (const XmlNode &entry : node.children) {
            const bool isPreference = entry.name.compare(XMLKey::UP_USERPREFERENCE, Qt::CaseInsensitive) == 0;
            // find() also sees what this document has added so far, so of two entries with the
            // same key the first one counts.
            if (isPreference && !isForOtherPlatform(entry) && !find(entry.attribute(XMLKey::UP_QSETTINGSKEY)))
                group.preferences << preferenceOf(entry, isOurs);
        }
    }
}

// Joins by the untranslated name. Texts and icon come from the node that created the group; later
// nodes with the same name only add preferences to it.
PreferenceGroup &Preferences::groupFor(const XmlNode &node)
{
    const QString id = node.attribute(XMLKey::UP_NAME);
    if (const auto known = std::ranges::find(m_groups, id, &PreferenceGroup::id); known != m_groups.end())
        return *known;
    m_groups.append({.id = id,
                     .name = shownText(node, XMLKey::UP_NAME, "PreferenceGroup"),
                     .toolTip = shownText(node, XMLKey::UP_TOOLTIP, "PreferenceGroup"),
                     .icon = node.attribute(XMLKey::UP_ICON)});
    return m_groups.last();
}

// Lets our document replace the texts of preferences that came from elsewhere. A wording whose key
// isn't in the list is skipped, so it does no harm if the server doesn't offer that preference.
void Preferences::reword(const XmlNode &document)
{
    for (const XmlNode &group : document.children) {
        for (const XmlNode &wording : group.children) {
            Preference *preference = findForChange(wording.attribute(XMLKey::UP_QSETTINGSKEY));
            if (wording.name != wordingElement || !preference)
                continue;
            // The name is replaced only if the wording gives one; the tool tip below is taken over
            // without such a check.
            if (!wording.attribute(XMLKey::UP_NAME).isEmpty())
                preference->definition.name = shownText(wording, XMLKey::UP_NAME, "PropertyTagName");
            preference->definition.toolTip = shownText(wording, XMLKey::UP_TOOLTIP, "PropertyTooltip");
        }
    }
}

const Preference *Preferences::find(const QString &key) const
{
    for (const PreferenceGroup &group : m_groups)
        for (const Preference &preference : group.preferences)
            if (preference.definition.tag == key)
                return &preference;
    return nullptr;
}

Preference *Preferences::findForChange(const QString &key)
{
    for (PreferenceGroup &group : m_groups)
        for (Preference &preference : group.preferences)
            if (preference.definition.tag == key)
                return &preference;
    return nullptr;
}

// The value first read stays as it was, so entering it again undoes the change: from "5" to "7"
// and back to "5" leaves nothing to store. An unknown key is ignored.
void Preferences::setValue(const QString &key, const GuiLib::EditedValue &edited)
{
    if (Preference *preference = findForChange(key)) {
        preference->definition.value = edited.value;
        preference->definition.editor = edited.editor;
    }
}

QList<const Preference *> Preferences::changed() const
{
    QList<const Preference *> found;
    for (const PreferenceGroup &group : m_groups)
        for (const Preference &preference : group.preferences)
            if (preference.isChanged())
                found << &preference;
    return found;
}

// An unchanged value is never faulted, so an odd one that was there before doesn't block other
// edits. Ports have checks of their own and skip the rest.
QString Preferences::faultOf(const QString &key) const
{
    const Preference *preference = find(key);
    if (!preference || !preference->isChanged())
        return {};
    if (ports::keys().contains(key))
        return faultOfPort(*preference);
    if (key == cleanUpTimeKey && !QTime::fromString(preference->definition.value, u"h:mm"_s).isValid())
        return tr("Enter a time from 00:00 to 23:59.");
    // The disk limit is compared only after the value has passed as a number.
    if (fitsItsCell(*preference))
        return diskLimitKeys.contains(key) ? faultOfDiskLimit(*preference) : QString();
    const std::unique_ptr<QValidator> validator = GuiLib::IProperty(preference->definition, nullptr).makeValidator();
    // The kind of validator selects the message: an integer validator supplies its bounds, any
    // other is taken for one of addresses.
    if (const auto *range = qobject_cast<const QIntValidator *>(validator.get()))
        return tr("Enter a whole number from %1 to %2.").arg(range->bottom()).arg(range->top());
    return tr("This is not a valid address.");
}

QString Preferences::faultOfPort(const Preference &port) const
{
    const QString &key = port.definition.tag;
    // Text that isn't a number gives 0, which fails the range check below.
    const unsigned number = port.definition.value.toUInt();
    if (!ports::isPrivate(number))
        return tr("The port number must be in the range from 49152 through 65535.");
    // Compares with the other ports as they stand in the list, edited or not, so a clash shows up
    // whichever of the two was changed.
    for (const QString &otherKey : ports::keys())
        if (const Preference *other = find(otherKey); other && other != &port && other->definition.value.toUInt() == number)
            return tr("Port %1 is the value of '%2', too. All ports must be different.").arg(number).arg(other->definition.name);
    // The port in force for this key may be occupied by its rightful user, so it isn't probed.
    if (number != ports::inForce(key) && !ports::isFree(quint16(number)))
        return tr("Port %1 is in use.").arg(number);
    return {};
}

QString Preferences::faultOfDiskLimit(const Preference &limit) const
{
    const Preference *root = find(XMLValues::UP_AD_APPDATAROOT);
    // A folder that has just been chosen may lie on a silent share, and this window must not wait for it.
    const qint64 size = root && !movesData() ? QStorageInfo(root->definition.value).bytesTotal() >> 20 : -1;
    // Sizes are in MB: 536870912000 bytes shifted by 20 bits give 512000, so a limit of 511999
    // passes and 512000 doesn't. An unknown size, zero or less, accepts any limit.
    return size <= 0 || limit.definition.value.toLongLong() < size ? QString() : tr("The whole disk has only %1 MB.").arg(size);
}

QString Preferences::firstFault() const
{
    for (const Preference *preference : changed())
        if (const QString fault = faultOf(preference->definition.tag); !fault.isEmpty())
            return preference->definition.name + u": "_s + fault;
    return {};
}

QStringList Preferences::missingValues() const
{
    QStringList missing;
    for (const PreferenceGroup &group : m_groups) {
        for (const Preference &preference : group.preferences) {
            // Only "0" and the XML word for no count as off; a preference with any other value
            // still asks for what it needs, even if it wasn't changed.
            if (preference.definition.value == "0"_L1 || preference.definition.value == XMLValues::NO)
                continue;
            for (const QString &key : preference.needs)
                if (const Preference *needed = find(key); needed && needed->definition.value.isEmpty())
                    missing << needed->definition.name;
        }
    }
    // Several preferences may need the same one, which should be named once.
    missing.removeDuplicates();
    return missing;
}

// Whether the data can be moved is the one thing that only the server can check.
QString Preferences::refusal() const
{
    const QString server = EnvManager::displayServerName();
    // A move of the data is blamed alone, even if other values were changed with it. The result of
    // find() can be used unchecked here, since movesData() is true only if the preference exists.
    if (movesData())
        return find(XMLValues::UP_AD_APPDATAROOT)->definition.name + u": "_s +
               tr("%1 cannot move its data there. Choose an empty folder in which it may write, outside the present one, and "
                  "outside all folders from which flows take jobs.")
                   .arg(server);
    QStringList names;
    for (const Preference *preference : changed())
        if (!preference->isOurs)
            names << preference->definition.name;
    // Both arguments go into one call, so a percent sign in a name isn't mistaken for a
    // placeholder.
    return tr("%1 has not taken these preferences: %2. See the log messages for the reason.").arg(server, names.join(", "_L1));
}

bool Preferences::changesServer() const
{
    // With no changes at all, all_of() is true and the answer is false.
    return !std::ranges::all_of(changed(), &Preference::isOurs);
}

bool Preferences::needsOurRestart() const
{
    return std::ranges::any_of(changed(), &Preference::restartsUs);
}

bool Preferences::needsServerRestart() const
{
    return std::ranges::any_of(changed(), &Preference::restartsServer);
}

bool Preferences::movesData() const
{
    const Preference *root = find(XMLValues::UP_AD_APPDATAROOT);
    return root && root->isChanged();
}

QString Preferences::serverXml() const
{
    // Works on a copy, so m_server keeps its full set of entries and this can be called again
    // after further edits.
    XmlNode document = m_server;
    for (XmlNode &group : document.children) {
        // Removes entries that are unknown to the list, ours or unchanged. Those that stay keep
        // their attributes and get the new text; a group that loses all its entries remains as an
        // empty element.
        std::erase_if(group.children, [this](XmlNode &entry) {
            const Preference *preference = find(entry.attribute(XMLKey::UP_QSETTINGSKEY));
            if (!preference || preference->isOurs || !preference->isChanged())
                return true;
            entry.text = preference->definition.value;
            return false;
        });
    }
    return QString::fromUtf8(document.toXml());
}

// The values first read aren't updated here, so changesServer() and the restart questions give the
// same answers after storing as before.
bool Preferences::store() const
{
    bool isComplete = true;
    for (const PreferenceGroup &group : m_groups) {
        for (const Preference &preference : group.preferences) {
            const QString &key = preference.definition.tag;
            const QString &value = preference.definition.value;
            // Ports belong to the server but are written here as well, if they were changed.
            const bool isKeptHere = preference.isOurs || ports::keys().contains(key);
            // FTP proxy entries are written even when unchanged, so our copy follows the values in
            // the list.
            if (!key.startsWith("FtpProxy/"_L1)) {
                if (isKeptHere && preference.isChanged())
                    GuiLib::writeDesignerSetting(key, value);
                continue;
            }
            // Only keys that end in "Password" are protected. If that fails, the password isn't
            // written in plain text; the loop goes on with the rest and the result is false.
            const auto stored = key.endsWith("Password"_L1) ? platform::protectText(value) : std::optional(value);
            if (stored)
                GuiLib::writeDesignerSetting(key, *stored);
            else
                isComplete = false;
        }
    }
    return isComplete;
}

} // namespace Pictora
