#include "server/settings/settings_document.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/log_message.h"
#include "platform/secrets.h"
#include "server/settings/settings_table.h"
#include "server/settings/settings_values.h"

#include <QMap>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

const QMap<QString, QString> renamedKeys{
    {u"Processing/ScanFolderEverySeconds"_s, u"Processing/ScanInputFolderEverySeconds"_s},
    {u"ErrorHandling/WaitBeforeRetryingFTPSends"_s, u"ErrorHandling/RetryFTPTransfers"_s},
    {u"ErrorHandling/SendErrorAlertsTo"_s, u"ProblemAlerts/SendProblemAlertsTo"_s},
    {u"ErrorHandling/AlertProblemFiles"_s, u"ProblemAlerts/ProblemJobArrives"_s},
    {u"ErrorHandling/AlertMailServerDown"_s, u"ProblemAlerts/MailServerIsDown"_s},
    {u"ErrorHandling/AlertFTPDown"_s, u"ProblemAlerts/FTPSiteIsDown"_s},
    {u"ErrorHandling/AlertNotFinalizedLog"_s, u"ProblemAlerts/ExecutionLogWasNotFinalized"_s},
    {u"Processing/SavingLogMessages"_s, u"Logging/SavingLogMessages"_s},
    {u"ApplicationData/ServerName"_s, u"InternalCommunication/ServerName"_s},
};

const std::pair<QString, QString> versionStamp[] = {{u"MajorVersion09AndAbove"_s, u"9"_s},
                                                    {u"MajorVersion"_s, u"8"_s},
                                                    {u"UpdateVersion"_s, u"0"_s},
                                                    {u"ReleaseString"_s, u""_s},
                                                    {u"ReleaseNumber"_s, u"1"_s}};

bool isPassword(const XmlNode &entry)
{
    return entry.attribute(u"Type"_s) == u"password";
}

QString readable(const XmlNode &entry)
{
    return isPassword(entry) ? platform::unprotectText(entry.text).value_or(QString()) : entry.text;
}

void write(XmlNode &entry, const QString &value)
{
    entry.text = isPassword(entry) ? platform::protectText(value).value_or(value) : value;
}

bool fits(const XmlNode &entry, const QString &value)
{
    static const QString choices = u"enum:"_s;
    const QString type = entry.attribute(u"Type"_s);
    if (type.startsWith(choices) && !type.mid(choices.size()).split(';').contains(value))
        return false;
    SettingsValues scratch;
    return putSetting(scratch, entry.attribute(u"QSettingsKey"_s), value);
}

template<typename Node, typename Visit>
void forEachEntry(Node &root, const Visit &visit)
{
    for (auto &group : root.children)
        for (auto &entry : group.children)
            if (entry.name == u"UserPreference")
                visit(entry);
}

} // namespace

SettingsDocument SettingsDocument::firstValues()
{
    Q_INIT_RESOURCE(preferences); // A resource in a static library does not register itself.
    const auto resource = FileHandler::readFile(u":xml/xml_UserPreferences_NEVARO.xml"_s);
    return parse(resource.value_or(QByteArray())).value_or(SettingsDocument());
}

std::optional<SettingsDocument> SettingsDocument::parse(const QByteArray &xml, QString *error)
{
    std::optional<XmlNode> root = XmlNode::parse(xml, error);
    if (!root)
        return std::nullopt;
    if (root->name != u"UserPreferences") {
        if (error)
            *error = u"The file is not a user preferences data file"_s;
        return std::nullopt;
    }
    SettingsDocument document;
    document.m_root = std::move(*root);
    return document;
}

const XmlNode *SettingsDocument::find(const QString &key) const
{
    const XmlNode *found = nullptr;
    forEachEntry(m_root, [&](const XmlNode &entry) {
        if (!found && entry.attribute(u"QSettingsKey"_s) == key)
            found = &entry;
    });
    return found;
}

XmlNode *SettingsDocument::find(const QString &key)
{
    return const_cast<XmlNode *>(std::as_const(*this).find(key));
}

QString SettingsDocument::value(const QString &key) const
{
    const XmlNode *entry = find(key);
    return entry ? readable(*entry) : QString();
}

void SettingsDocument::setValue(const QString &key, const QString &value)
{
    if (XmlNode *entry = find(key))
        write(*entry, value);
}

QString SettingsDocument::attribute(const QString &key, const QString &name) const
{
    const XmlNode *entry = find(key);
    return entry ? entry->attribute(name) : QString();
}

void SettingsDocument::setAttribute(const QString &key, const QString &name, const QString &value)
{
    XmlNode *entry = find(key);
    if (entry && !value.isEmpty())
        entry->setAttribute(name, value);
    else if (entry)
        std::erase_if(entry->attributes, [&](const auto &attribute) { return attribute.first == name; });
}

QStringList SettingsDocument::merge(const SettingsDocument &other)
{
    QStringList unfit;
    forEachEntry(other.m_root, [&](const XmlNode &theirs) {
        const QString key = theirs.attribute(u"QSettingsKey"_s);
        XmlNode *ours = find(renamedKeys.value(key, key));
        if (!ours)
            return;
        const bool isFit = fits(*ours, readable(theirs));
        if (isFit)
            write(*ours, theirs.text); // A password that is already protected stays as it is.
        // The key to it is lost, or can't be read at present.
        const bool isLocked = isPassword(theirs) && !platform::unprotectText(theirs.text);
        if (!isFit || isLocked)
            unfit.append(key);
    });
    return unfit;
}

QStringList SettingsDocument::unprotectedPasswords() const
{
    QStringList keys;
    forEachEntry(m_root, [&](const XmlNode &entry) {
        if (isPassword(entry) && platform::protectText(entry.text) != entry.text)
            keys.append(entry.attribute(u"QSettingsKey"_s));
    });
    return keys;
}

void SettingsDocument::readInto(SettingsValues &values) const
{
    forEachEntry(m_root, [&](const XmlNode &entry) {
        const QString key = entry.attribute(u"QSettingsKey"_s);
        if (!putSetting(values, key, readable(entry)))
            log_assert(u"A setting has a value that doesn't fit: "_s + key, "SettingsDocument::readInto");
    });
}

bool SettingsDocument::hasOurVersion() const
{
    return std::all_of(std::begin(versionStamp), std::end(versionStamp),
                       [&](const auto &part) { return m_root.attribute(part.first) == part.second; });
}

void SettingsDocument::stampVersion()
{
    for (const auto &[name, value] : versionStamp)
        m_root.setAttribute(name, value);
}

QByteArray SettingsDocument::toXml() const
{
    XmlNode copy = m_root;
    forEachEntry(copy, [](XmlNode &entry) { entry.text = readable(entry); });
    return copy.toXml();
}

bool SettingsDocument::save(const QString &path) const
{
    return m_root.save(path);
}

bool SettingsDocument::operator==(const SettingsDocument &other) const
{
    return m_root.toXml() == other.m_root.toXml();
}
