#include "designer/wizard/sorting_pages.h"

#include "corekit/files/file_types.h"
#include "corekit/values/value_document.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFormLayout>
#include <QLineEdit>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::EntryField, GuiLib::EntryList;
using ZECore::EnvManager, ZECore::FlowObject, ZECore::XMLValueProcessor, ZECore::XMLKey, ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int foldersColumn = 375;
constexpr int mailsColumn = 550;
constexpr int rowStep = 75;
constexpr QPoint inputPlace(225, 112);

QStringList linesOf(const QString &text)
{
    QStringList lines;
    for (const QString &line : text.split(u'\n'))
        if (!line.trimmed().isEmpty())
            lines << line.trimmed();
    return lines;
}

QString maskOf(const EntryList::Entry &rule)
{
    const QString kind = rule.value(u"Kind"_s);
    const QString text = rule.value(kind);
    return XMLValueProcessor::generateXMLValue(kind,
                                               kind == XMLValues::EDITOR_PATTERNS ? ZECore::splitPatterns(text) : linesOf(text));
}

// Files lose their unique prefix here, so one of the same name must not replace an earlier one.
FlowBuilder::Fields finalFolderFields(const QString &name)
{
    return {{XMLKey::NAME, name}, {XMLKey::STRIPUNIKNAME, XMLValues::YES}, {XMLKey::DUPLICATELOGIC, XMLValues::ADDVERSIONNUM}};
}

// A mail element consumes what it gets. So the sorting folder becomes one that passes each file on to all its connections, and
// the first of these leads to a folder in which the file stays.
void keepFilesOf(FlowBuilder &builder, const FlowObject &sorted)
{
    const QString name = sorted.getName();
    const int row = sorted.getFieldAsString(XMLKey::YPOS).toInt();
    sorted.getField(XMLKey::NAME).setValue(NotificationPage::tr("To %1").arg(name));
    builder.connect(sorted, builder.add(ZECore::ElementType::Folder, {mailsColumn, row}, finalFolderFields(name)),
                    {{XMLKey::STRAIGHTLINE, XMLValues::YES}});
}

} // namespace

SortingPage::SortingPage()
    : WizardPage(tr("Sort files into folders"),
                 tr("%1 can sort all incoming files into folders based on their file type or name. Select how you want to sort "
                    "files below. If you don't need to sort files, you can click \"Next >\" to skip this step.")
                     .arg(EnvManager::displayName())),
      m_rules(new EntryList(
          {{.key = XMLKey::NAME,
            .label = tr("Name for the folder"),
            .toolTip = fieldHelp(tr("Name for the folder"), tr("Enter a short descriptive name for the folder; this name will be "
                                                               "used for the folder element in your flow."))},
           {.key = u"Kind"_s,
            .label = tr("How do you want to sort?"),
            .kind = EntryField::Choice,
            .choices = {u"types\t"_s + tr("By file type"), u"patterns\t"_s + tr("By file name pattern")},
            .initial = XMLValues::EDITOR_TYPES},
           {.key = XMLValues::EDITOR_TYPES,
            .label = tr("File types to move into this folder"),
            .kind = EntryField::Several,
            .choices = ZECore::PcExchange::instance()->getAllEntries(),
            .onlyFor = u"Kind=types"_s,
            .toolTip = fieldHelp(tr("Sort these file types"), tr("Check the types of files to be moved into this folder."))},
           {.key = XMLValues::EDITOR_PATTERNS,
            .label = tr("File naming patterns to this folder"),
            .kind = EntryField::Lines,
            .initial = u"*.pdf"_s,
            .onlyFor = u"Kind=patterns"_s,
            .toolTip =
                fieldHelp(tr("Sort these file names"),
                          tr("Enter the file naming patterns you want to filter on, such as *.pdf or ??Job.*, one per line."))}},
          EntryList::numbered(XMLKey::NAME, tr("Folder") + u' '))),
      m_others(new QLineEdit(tr("All other files")))
{
    m_rules->setListTitle(tr("Sort in these folders"));
    m_others->setObjectName(u"others"_s);
    auto *others = new QFormLayout;
    others->addRow(tr("Folder for all other files"), m_others);
    content()->addWidget(m_rules, 1);
    content()->addLayout(others);
    connect(m_rules, &EntryList::changed, this, &SortingPage::changed);
    connect(m_others, &QLineEdit::textChanged, this, &SortingPage::changed);
}

QStringList SortingPage::folderNames() const
{
    QStringList names;
    for (const EntryList::Entry &rule : m_rules->entries())
        names << rule.value(XMLKey::NAME).trimmed();
    return names << m_others->text().trimmed();
}

QString SortingPage::summaryText() const
{
    const QStringList names = folderNames();
    return tr("- You have specified %1 sorting rule(s):").arg(names.size()) + u"\n\t - "_s + names.join(u"\n\t - "_s) + u'\n';
}

QString SortingPage::error() const
{
    const QStringList names = folderNames();
    if (names.contains(QString()))
        return tr("Every folder needs a name.");
    if (QSet(names.begin(), names.end()).size() < names.size())
        return tr("Two folders have the same name.");
    for (const EntryList::Entry &rule : m_rules->entries())
        if (linesOf(rule.value(rule.value(u"Kind"_s))).isEmpty())
            return tr("Choose which files go into '%1'.").arg(rule.value(XMLKey::NAME));
    return {};
}

void SortingPage::applyToFlow(FlowDraft &draft) const
{
    const FlowObject input = draft.builder.add(ZECore::ElementType::Folder, inputPlace, {{XMLKey::NAME, tr("Input folder")}});
    for (const FlowObject &receiver : draft.receivers)
        draft.builder.connect(receiver, input, {{XMLKey::STRAIGHTLINE, XMLValues::YES}});
    const auto sortInto = [&](const QString &name, const QString &mask) {
        const int row = rowStep * (int(draft.folders.size()) + 1);
        const FlowObject folder = draft.builder.add(ZECore::ElementType::Folder, {foldersColumn, row}, finalFolderFields(name));
        draft.folders.insert(name, folder);
        return draft.builder.connect(input, folder, {{XMLKey::INCLUDEMASK, mask}, {XMLKey::STRAIGHTLINE, XMLValues::YES}});
    };
    if (!wasSeen())
        sortInto(tr("PDF Files"), XMLValueProcessor::generateXMLValue(XMLValues::EDITOR_TYPES, QStringList(u"*.pdf"_s)));
    for (const EntryList::Entry &rule : m_rules->entries())
        sortInto(rule.value(XMLKey::NAME).trimmed(), maskOf(rule));
    const FlowObject others = sortInto(m_others->text().trimmed(), XMLValues::ALLOTHERFILES);
    others.getField(XMLKey::INCLUDEMASK).setProperty(XMLKey::SUBTYPE, XMLValues::EDITOR_ALLOTHERFILES);
}

NotificationPage::NotificationPage(const SortingPage &sorting)
    : WizardPage(tr("Send email notifications"),
                 tr("%1 can send out notification emails when files are received in output folders. To use this feature, add one "
                    "or more notifications using the \"Add\" button. If you do not want to use email notifications, simply click "
                    "\"Next >\" to move to the next step.")
                     .arg(EnvManager::displayName())),
      m_sorting(sorting)
{
}

// The folders may have changed: notifications keep those that are still there.
void NotificationPage::initializePage()
{
    WizardPage::initializePage();
    const QList<EntryList::Entry> entries = notifications();
    delete m_notifications;
    m_notifications = new EntryList(
        {{XMLKey::NAME, tr("Name")},
         {.key = u"Folders"_s,
          .label = tr("What folders do you want to send this notification for?"),
          .kind = EntryField::Several,
          .choices = m_sorting.folderNames(),
          .toolTip =
              fieldHelp(tr("Notification folders"), tr("Select those folders for which you want this notification to be active. "
                                                       "To select a folder, make sure its checkbox is checked in the list."))},
         {.label = tr("What notification do you want to send?"), .kind = EntryField::Heading},
         {.key = u"ToClient"_s,
          .label = tr("Send notification to the client email address"),
          .kind = EntryField::Check,
          .initial = XMLValues::NO,
          .toolTip =
              fieldHelp(tr("Send notification back to client"),
                        tr("To send the notification email back to the client who submitted the file, check this checkbox."))},
         {.key = u"Addresses"_s,
          .label = tr("Send notification to these email addresses"),
          .kind = EntryField::Lines,
          .toolTip = fieldHelp(tr("Send notification to other email addresses"),
                               tr("You can send the email notification to any number of fixed email addresses by adding them to "
                                  "this list. Separate multiple email addresses with a semicolon (\";\")."))},
         {.label = tr("Additional options:"), .kind = EntryField::Heading},
         {.key = u"Attach"_s,
          .label = tr("Attach file"),
          .kind = EntryField::Check,
          .initial = XMLValues::NO,
          .toolTip =
              fieldHelp(tr("Attach file to notification"), tr("Check this checkbox to attach the incoming file to the email."))}},
        EntryList::numbered(XMLKey::NAME, tr("Notification") + u' '));
    m_notifications->setListTitle(tr("Notifications"));
    m_notifications->setEntries(entries);
    content()->addWidget(m_notifications);
    connect(m_notifications, &EntryList::changed, this, &NotificationPage::changed);
}

QList<EntryList::Entry> NotificationPage::notifications() const
{
    return m_notifications ? m_notifications->entries() : QList<EntryList::Entry>();
}

QStringList NotificationPage::foldersOf(const EntryList::Entry &notification) const
{
    const QStringList present = m_sorting.folderNames();
    QStringList folders = linesOf(notification.value(u"Folders"_s));
    folders.removeIf([&present](const QString &name) { return !present.contains(name); });
    return folders;
}

QString NotificationPage::summaryText() const
{
    QString text;
    for (const EntryList::Entry &entry : notifications())
        text += u"\t - %1: %2\n"_s.arg(entry.value(XMLKey::NAME), foldersOf(entry).join(u", "_s));
    return text.isEmpty() ? text : tr("- You have specified these notifications:") + u'\n' + text;
}

QString NotificationPage::error() const
{
    for (const EntryList::Entry &entry : notifications())
        if (foldersOf(entry).isEmpty())
            return tr("Select at least one folder for '%1'.").arg(entry.value(XMLKey::NAME));
    return {};
}

void NotificationPage::applyToFlow(FlowDraft &draft) const
{
    int row = rowStep * int(draft.folders.size());
    QSet<QString> kept;
    for (const EntryList::Entry &entry : notifications()) {
        row += rowStep;
        const QString toClient = entry.value(u"ToClient"_s);
        const FlowObject mail =
            draft.builder.add(ZECore::ElementType::MailSend, {mailsColumn, row},
                              {{XMLKey::NAME, entry.value(XMLKey::NAME)},
                               {XMLKey::TOADDRESSES, ZECore::splitAddresses(entry.value(u"Addresses"_s)).join(u'\n')},
                               {XMLKey::BODYTEXT, tr("Notification")},
                               {XMLKey::INCLUDEATTACHEDADDRESSES, toClient},
                               {XMLKey::INCLUDEATTACHEDBODYTEXT, toClient},
                               {XMLKey::ATTACHFILES, entry.value(u"Attach"_s)}});
        mail.getField(XMLKey::TOADDRESSES).setProperty(XMLKey::SUBTYPE, XMLValues::EDITOR_MLTEXTWITHVAR);
        for (const QString &name : foldersOf(entry)) {
            const FlowObject folder = draft.folders.value(name);
            if (!kept.contains(name))
                keepFilesOf(draft.builder, folder);
            kept.insert(name);
            draft.builder.connect(folder, mail, {{XMLKey::STRAIGHTLINE, XMLValues::YES}});
        }
    }
}

} // namespace Pictora
