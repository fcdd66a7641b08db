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

    void store() const; // ours, and what we need of the server's: ports, FTP proxy
    bool changesServer() const;
    QString serverXml() const;
    bool needsOurRestart() const;
    bool needsServerRestart() const;
    bool movesData() const;

private:
    struct Preference
    {
        GuiLib::PropertyDefinition definition;
        bool isOurs = false, restartsServer = false, restartsUs = false;
        QStringList needs; // others that must not be empty while this one is on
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
    QList<QList<Preference>> m_groups; // in the order of their rows
    QListWidget *m_names;
    GuiLib::PropertiesExplorer *m_explorer;
    std::shared_ptr<GuiLib::IPropertyParent> m_owner;
};

} // namespace Pictora
