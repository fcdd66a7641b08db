/*
 * Lets the user edit the preferences, with a list of groups beside the rows of the chosen group.
 * Choosing a group builds a new property tree from m_preferences, and a change in a row goes
 * straight back there. After such a change check() shows the first fault, or else a notice about
 * missing values or a restart. The rows ask the same shared object whether their values are right,
 * and accept() does not close the dialog while a fault is left.
 */
#include "designer/shell/preferences_dialog.h"

#include "designer/editors/property_editor.h"
#include "designer/properties/properties_explorer.h"
#include "designer/widgets/choice_list.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QHBoxLayout>
#include <QListWidget>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora {

namespace {

const QString lastGroupKey = u"Workspace/UserPreferences/LastSelectedGroup"_s;
constexpr QSize firstPreferencesSize(960, 520);

// Has room for the longest name at the first size. The values are short.
constexpr double nameShare = 0.7;

// The definitions name pictures by their subjects.
const std::pair<const char *, const char *> groupIcons[] = {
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

// Subjects outside the table get the general settings icon, so a group without an entry still has
// a picture.
QIcon iconOfGroup(const QString &subject)
{
    for (const auto &[known, icon] : groupIcons)
        if (subject == QLatin1String(known))
            return GuiLib::icon(QLatin1String(icon));
    return GuiLib::icon(u"settings"_s);
}

// Links the rows to the preferences. It shares their ownership, so they live at least as long as
// the tree that asks them.
class PreferencesOwner : public GuiLib::IPropertyParent
{
public:
    explicit PreferencesOwner(std::shared_ptr<const Preferences> preferences) : m_preferences(std::move(preferences)) {}

    QString typeName() const override { return ZECore::XMLKey::UP_USERPREFERENCES; }
    bool keepsWrongValues() const override { return true; }
    bool checkValue(const QString &tag, QString &reason) const override
    {
        // An empty fault means that the value is right. Otherwise the text is handed out as the
        // reason.
        reason = m_preferences->faultOf(tag);
        return reason.isEmpty();
    }

private:
    const std::shared_ptr<const Preferences> m_preferences;
};

} // namespace

PreferencesDialog::PreferencesDialog(const QString &serverXml)
    : DialogFrame(tr("User preferences"), {}), m_preferences(std::make_shared<Preferences>(serverXml)),
      m_names(new GuiLib::ChoiceList), m_explorer(new GuiLib::PropertiesExplorer([this](const GuiLib::EditorRequest &request) {
          return GuiLib::runPropertyEditor(*this, request);
      }))
{
    m_names->setObjectName(u"groups"_s);
    m_names->setIconSize(QSize(GuiLib::space(4), GuiLib::space(4)));
    m_explorer->setFrameShape(QFrame::StyledPanel);
    m_explorer->keepNameShare(u"Workspace/UserPreferences/Names"_s, nameShare);
    auto *row = new QHBoxLayout;
    row->setSpacing(GuiLib::space(3));
    row->addWidget(m_names, 1);
    row->addWidget(m_explorer, 3);
    content()->addLayout(row, 1);
    resize(firstPreferencesSize);
    rememberAs(u"Workspace/UserPreferences"_s);

    for (const PreferenceGroup &group : m_preferences->groups()) {
        auto *item = new QListWidgetItem(iconOfGroup(group.icon), group.name, m_names);
        // The paragraph tag makes Qt treat the tip as rich text, which wraps long lines. Escaping
        // keeps the group's own text from acting as markup.
        item->setToolTip(u"<p>"_s + group.toolTip.toHtmlEscaped() + u"</p>"_s);
    }
    // Connected before a row is chosen below, because that choice fills the explorer for the first
    // time.
    connect(m_names, &QListWidget::currentRowChanged, this, &PreferencesDialog::showGroup);
    const QString last = GuiLib::readDesignerSetting(lastGroupKey).toString();
    // The search ignores case. When the stored name matches no group, the first group is chosen
    // instead.
    m_names->setCurrentItem(m_names->findItems(last, Qt::MatchFixedString).value(0, m_names->item(0)));
    check();
}

void PreferencesDialog::showGroup(int row)
{
    // The list reports row -1 when no item is current.
    if (row < 0)
        return;
    // What is being typed belongs to the rows that are about to be replaced, so it is taken over
    // first.
    m_explorer->commit();
    const PreferenceGroup &group = m_preferences->groups().at(row);
    QList<GuiLib::PropertyDefinition> definitions;
    for (const Preference &preference : group.preferences)
        definitions << preference.definition;
    auto tree =
        std::make_unique<GuiLib::PropertyCollection>(group.name, definitions, std::make_shared<PreferencesOwner>(m_preferences));
    // The tree is the sender, so this connection ends together with it, and a replaced group
    // reports nothing more.
    connect(tree.get(), &GuiLib::PropertyCollection::propertyChanged, this, [this](const GuiLib::IProperty *property) {
        m_preferences->setValue(property->tag(), {property->value(), property->editor()});
        check();
    });
    m_explorer->showProperties(std::move(tree));
    GuiLib::writeDesignerSetting(lastGroupKey, group.name);
}

void PreferencesDialog::check()
{
    const QString fault = m_preferences->firstFault();
    // A fault takes the place of the notice, so the user sees one message at a time.
    setNotice(fault.isEmpty() ? notice() : QString());
    showRefusal(fault);
}

// What is being typed may have corrected a fault.
void PreferencesDialog::accept()
{
    // The typed value reaches m_preferences through propertyChanged, so firstFault() judges it
    // too. If it is wrong, check() has already shown why by the time the dialog stays open.
    m_explorer->commit();
    if (m_preferences->firstFault().isEmpty())
        DialogFrame::accept();
}

QString PreferencesDialog::notice() const
{
    // The order is the priority, and the first match wins: with a value missing and a server
    // restart due, just the missing names appear.
    if (const QStringList missing = m_preferences->missingValues(); !missing.isEmpty())
        return tr("The following preferences should be filled:") + u' ' + missing.join(", "_L1);
    if (m_preferences->needsServerRestart())
        return tr("%1 restart is required").arg(EnvManager::displayServerName());
    if (m_preferences->needsOurRestart())
        return tr("%1 restart is required").arg(EnvManager::displayDesignerName());
    return {};
}

} // namespace Pictora
