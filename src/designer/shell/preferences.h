#pragma once

#include "corekit/xml/xml_node.h"
#include "designer/properties/property.h"

#include <QCoreApplication>

namespace Pictora {

struct Preference
{
    // Its name and tool tip are translated already, and its value is the one that the user has entered.
    GuiLib::PropertyDefinition definition;

    // The value when the preferences were read.
    QString before;

    // True for the designer's own preferences, false for the server's.
    bool isOurs = false;

    bool restartsServer = false;
    bool restartsUs = false;

    // The keys of preferences that should not be empty while this one is on.
    QStringList needs;

    bool isChanged() const { return definition.value != before; }
};

struct PreferenceGroup
{
    // The English name, by which the two documents are joined.
    QString id;

    QString name;
    QString toolTip;
    QString icon;
    QList<Preference> preferences;
};

// The designer's preferences and the server's as one list of groups, while they are edited. Nothing is stored before store().
class Preferences
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::UserPreferences)

public:
    explicit Preferences(const QString &serverXml);

    const QList<PreferenceGroup> &groups() const { return m_groups; }

    // Null for an unknown key.
    const Preference *find(const QString &key) const;

    void setValue(const QString &key, const GuiLib::EditedValue &edited);

    // Why the changed value of a preference cannot be taken. Empty when it can, and for one that is not changed.
    QString faultOf(const QString &key) const;

    // The first fault, with the name of its preference. Empty when there is none.
    QString firstFault() const;

    // The names of the empty preferences that others need.
    QStringList missingValues() const;

    // What to tell when the server has refused serverXml(). The server gives no reason, so it names the likely preferences.
    QString refusal() const;

    bool changesServer() const;
    bool needsOurRestart() const;
    bool needsServerRestart() const;
    bool movesData() const;

    // What was changed, as the server's document names it. The rest stays out: another designer may have changed that meanwhile.
    QString serverXml() const;

    // Stores our preferences, and those of the server that we need: ports and FTP proxy. False when the proxy's password could
    // not be stored, because there is no key to protect it.
    [[nodiscard]] bool store() const;

private:
    void read(const ZECore::XmlNode &document, bool isOurs);
    void reword(const ZECore::XmlNode &document);
    PreferenceGroup &groupFor(const ZECore::XmlNode &node);
    Preference *findForChange(const QString &key);
    QList<const Preference *> changed() const;
    QString faultOfPort(const Preference &port) const;

    // No flow would ever run below a limit that the disk can't reach.
    QString faultOfDiskLimit(const Preference &limit) const;

    ZECore::XmlNode m_server;
    QList<PreferenceGroup> m_groups;
};

} // namespace Pictora
