#include "designer/shell/preferences_dialog.h"

#include "corekit/log/languages.h"
#include "designer/editors/property_editor.h"
#include "designer/properties/properties_explorer.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/look.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"
#include "platform/secrets.h"

#include <QHBoxLayout>
#include <QListWidget>

using namespace Qt::StringLiterals;
using GuiLib::IProperty, GuiLib::readDesignerSetting, GuiLib::writeDesignerSetting;
using ZECore::XmlNode, ZECore::XMLValues;

namespace Pictora {

namespace {

const QString lastGroupKey = u"Workspace/UserPreferences/LastSelectedGroup"_s;

// The definitions name pictures by their subjects.
const std::pair<const char *, const char *> icons[] = {
    {"user-interface", "view-design"},
    {"mail-send", "mail"},
    {"ftp-proxy", "link"},
    {"mac-file-types", "file"},
    {"processing", "progress"},
    {"error-handling", "retry"},
    {"problem-alerts", "warning"},
    {"application-data", "folder"},
    {"logging", "view-messages"},
    {"internal-communication", "connection"},
};

QIcon iconOf(const QString &subject)
{
    for (const auto &[known, icon] : icons)
        if (subject == QLatin1String(known))
            return GuiLib::icon(QLatin1String(icon));
    return GuiLib::icon(u"settings"_s);
}

class Owner : public GuiLib::IPropertyParent
{
public:
    QString typeName() const override { return u"UserPreferences"_s; }
};

XmlNode ourDefinitions()
{
    return XmlNode::load(u":/preferences/designer.xml"_s).value_or(XmlNode());
}

bool isNeededHere(const QString &key) // of the server's
{
    return key.startsWith("FtpProxy/"_L1) || key == XMLValues::UP_IC_PICTORAPORT || key == XMLValues::UP_IC_WATCHDOGPORT;
}

} // namespace

PreferencesDialog::PreferencesDialog(const QString &serverXml)
    : DialogFrame(tr("User preferences"), {}), m_server(XmlNode::parse(serverXml.toUtf8()).value_or(XmlNode())),
      m_names(new QListWidget), m_explorer(new GuiLib::PropertiesExplorer([this](const GuiLib::EditorRequest &request) {
          return GuiLib::runPropertyEditor(*this, request);
      })),
      m_owner(std::make_shared<Owner>())
{
    m_names->setObjectName(u"groups"_s);
    m_names->setIconSize(QSize(16, 16));
    m_explorer->setFrameShape(QFrame::StyledPanel);
    auto *row = new QHBoxLayout;
    row->setSpacing(GuiLib::space(3));
    row->addWidget(m_names, 1);
    row->addWidget(m_explorer, 3);
    content()->addLayout(row, 1);
    resize(820, 520);
    rememberAs(u"Workspace/UserPreferences"_s);

    read(ourDefinitions(), true);
    read(m_server, false);
    connect(m_names, &QListWidget::currentRowChanged, this, &PreferencesDialog::showGroup);
    const QString last = readDesignerSetting(lastGroupKey).toString();
    const QList<QListWidgetItem *> found = m_names->findItems(last, Qt::MatchFixedString);
    m_names->setCurrentItem(found.isEmpty() ? m_names->item(0) : found.first());
    check();
}

// What we have ourselves is ours, whatever the server's document says.
void PreferencesDialog::read(const XmlNode &document, bool isOurs)
{
    const auto text = [](const QString &given) { return QString(given).replace("\\n"_L1, "\n"_L1); };
    const auto isForMacs = [](const XmlNode &node) { return node.attribute(u"Platform"_s) == "Mac"_L1; };
    for (const XmlNode &group : document.children) {
        if (isForMacs(group))
            continue;
        const QString name = GuiLib::translateWithContext("PreferenceGroup", group.attribute(u"Name"_s));
        const QList<QListWidgetItem *> known = m_names->findItems(name, Qt::MatchExactly);
        int row = known.isEmpty() ? m_names->count() : m_names->row(known.first());
        if (known.isEmpty()) {
            auto *item = new QListWidgetItem(iconOf(group.attribute(u"Icon"_s)), name, m_names);
            item->setToolTip(u"<p>"_s + text(group.attribute(u"ToolTip"_s)).toHtmlEscaped() + u"</p>"_s);
            m_groups.append(QList<Preference>());
        }
        for (const XmlNode &entry : group.children) {
            const QString key = entry.attribute(u"QSettingsKey"_s);
            if (find(key) || isForMacs(entry))
                continue;
            Preference preference;
            preference.isOurs = isOurs;
            preference.restartsServer = entry.attribute(u"RequiresOstrelRestart"_s) == "Yes"_L1;
            preference.restartsUs = entry.attribute(u"RequiresTidewellRestart"_s) == "Yes"_L1;
            preference.needs = entry.attribute(u"RequiresNotEmpty"_s).split(u';', Qt::SkipEmptyParts);
            preference.before = isOurs ? readDesignerSetting(key, entry.text).toString() : entry.text;
            const QString values = entry.attribute(u"Dependencyvalue"_s);
            preference.definition = {.tag = key,
                                     .name = entry.attribute(u"Name"_s),
                                     .type = key == XMLValues::UP_UI_LANGUAGE
                                                 ? u"enum:"_s + ZECore::installedLanguages().join(u';')
                                                 : entry.attribute(u"Type"_s),
                                     .editors = entry.attribute(u"Editor"_s),
                                     .toolTip = text(entry.attribute(u"ToolTip"_s)),
                                     .value = preference.before,
                                     .editor = {},
                                     .dependsOn = values.isEmpty() ? QString() : entry.attribute(u"Dependency"_s),
                                     .dependsValue = values,
                                     .condition = {}};
            m_groups[row] << preference;
        }
    }
}

void PreferencesDialog::showGroup(int row)
{
    if (row < 0)
        return;
    QList<GuiLib::PropertyDefinition> definitions;
    for (const Preference &preference : m_groups[row])
        definitions << preference.definition;
    auto tree = std::make_unique<GuiLib::PropertyCollection>(m_names->item(row)->text(), definitions, m_owner);
    connect(tree.get(), &GuiLib::PropertyCollection::propertyChanged, this,
            [this](const IProperty *property) { changed(*property); });
    m_explorer->showProperties(std::move(tree));
    writeDesignerSetting(lastGroupKey, m_names->item(row)->text());
}

void PreferencesDialog::changed(const IProperty &property)
{
    for (QList<Preference> &group : m_groups)
        for (Preference &preference : group)
            if (preference.definition.tag == property.tag()) {
                preference.definition.value = property.value();
                preference.definition.editor = property.editor();
            }
    check();
}

const PreferencesDialog::Preference *PreferencesDialog::find(const QString &key) const
{
    for (const QList<Preference> &group : m_groups)
        for (const Preference &preference : group)
            if (preference.definition.tag == key)
                return &preference;
    return nullptr;
}

void PreferencesDialog::check()
{
    QStringList missing;
    for (const QList<Preference> &group : std::as_const(m_groups))
        for (const Preference &preference : group) {
            const QString &value = preference.definition.value;
            for (const QString &needed : value == "0"_L1 || value == "No"_L1 ? QStringList() : preference.needs)
                if (const Preference *other = find(needed); other && other->definition.value.isEmpty())
                    missing << GuiLib::translateWithContext("PropertyTagName", other->definition.name);
        }
    missing.removeDuplicates();
    setError(missing.isEmpty() ? QString() : tr("The following preferences should be filled:") + u' ' + missing.join(", "_L1));
}

template<class Condition>
bool PreferencesDialog::anyChanged(Condition condition) const
{
    return std::any_of(m_groups.begin(), m_groups.end(), [&condition](const QList<Preference> &group) {
        return std::any_of(group.begin(), group.end(), [&condition](const Preference &preference) {
            return preference.definition.value != preference.before && condition(preference);
        });
    });
}

void PreferencesDialog::store() const
{
    for (const QList<Preference> &group : m_groups)
        for (const Preference &preference : group) {
            const QString &key = preference.definition.tag, &value = preference.definition.value;
            if (preference.isOurs ? value != preference.before : isNeededHere(key))
                writeDesignerSetting(key, key.endsWith("Password"_L1) ? platform::protectText(value) : value);
        }
    GuiLib::useStoredAppearance();
}

bool PreferencesDialog::changesServer() const
{
    return anyChanged([](const Preference &preference) { return !preference.isOurs; });
}

QString PreferencesDialog::serverXml() const
{
    XmlNode document = m_server;
    for (XmlNode &group : document.children)
        for (XmlNode &entry : group.children)
            if (const Preference *preference = find(entry.attribute(u"QSettingsKey"_s)); preference && !preference->isOurs)
                entry.text = preference->definition.value;
    return QString::fromUtf8(document.toXml());
}

bool PreferencesDialog::needsOurRestart() const
{
    return anyChanged([](const Preference &preference) { return preference.restartsUs; });
}

bool PreferencesDialog::needsServerRestart() const
{
    return anyChanged([](const Preference &preference) { return preference.restartsServer; });
}

bool PreferencesDialog::movesData() const
{
    return anyChanged([](const Preference &preference) { return preference.definition.tag == XMLValues::UP_AD_APPDATAROOT; });
}

} // namespace Pictora
