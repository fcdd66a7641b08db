#pragma once

#include "corekit/xml/xml_node.h"
#include "designer/properties/property.h"
#include "designer/widgets/dialogs.h"

class QListWidget;

namespace GuiLib {
class PropertiesExplorer;
}

namespace Pictora {

// Ours and the server's, as one list of groups. The server's document goes back as it came, with the changed values replaced.
class PreferencesDialog : public GuiLib::DialogFrame
{
    Q_OBJECT

public:
    explicit PreferencesDialog(const QString &serverXml);

    // Stores our preferences, and those of the server that we need: ports and FTP proxy.
    void store() const;

    bool changesServer() const;
    QString serverXml() const;
    bool needsOurRestart() const;
    bool needsServerRestart() const;
    bool movesData() const;

private:
    struct Preference
    {
        GuiLib::PropertyDefinition definition;
        bool isOurs = false;
        bool restartsServer = false;
        bool restartsUs = false;

        // The keys of preferences that must not be empty while this one is on.
        QStringList needs;

        QString before;
    };
    void read(const ZECore::XmlNode &document, bool isOurs);
    void showGroup(int row);
    void changed(const GuiLib::IProperty &property);
    void check();
    const Preference *find(const QString &key) const;
    template<class Condition>
    bool anyChanged(Condition condition) const;

    ZECore::XmlNode m_server;

    // In the order of their rows.
    QList<QList<Preference>> m_groups;

    QListWidget *m_names;
    GuiLib::PropertiesExplorer *m_explorer;
    std::shared_ptr<GuiLib::IPropertyParent> m_owner;
};

} // namespace Pictora
