/*
 * Shows the groups of the user database in a list and, for the current one, a form with its name
 * and three columns of rights. reload copies the groups into m_groups, and showGroup and
 * showRights fill the form. Rows carry the index of their group or point, so they have to be
 * renewed together with m_groups or m_points. Edits go straight to the setters of QuillonGroup,
 * whose result tells whether they were stored; when a right was not, the columns are filled again
 * from the group. Other parts hear of changed groups through groupsChanged.
 */
#include "designer/users/groups_section.h"

#include "designer/flows/flow_manager.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/numbered_name.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::QuillonGroup;

namespace Pictora {

// The grid has the name and its fault in row 0; addRight fills rows 1 to 3, one column for each
// kind.
GroupsSection::GroupsSection(ZECore::ClientUserDBManager &database, const FlowManager &flows)
    : ListSection(tr("Groups"), {tr("Groups")}, tr("New group")), m_database(database), m_flows(flows), m_name(new QLineEdit),
      m_nameFault(new QLabel)
{
    m_list->setObjectName(u"groups"_s);
    m_add->setObjectName(u"newGroup"_s);
    m_remove->setObjectName(u"removeGroup"_s);
    m_name->setObjectName(u"groupName"_s);
    auto *grid = new QGridLayout(m_form);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(space(4));
    auto *nameLine = new QFormLayout;
    nameLine->setHorizontalSpacing(space(3));
    nameLine->setContentsMargins(0, 0, 0, space(2));
    nameLine->addRow(tr("Group"), m_name);
    grid->addLayout(nameLine, 0, 0);
    m_nameFault->setContentsMargins(0, 0, 0, space(2));
    grid->addWidget(m_nameFault, 0, 1, 1, 2);
    addRight(*grid, SubmitPoints, tr("Can submit jobs to these submit points"), tr("All submit points"),
             makeSortedList({tr("Submit point"), tr("Flow")}, u"UsersPane_SubmitPoints"_s));
    addRight(*grid, Checkpoints, tr("Can manage jobs for these checkpoints"), tr("All checkpoints"),
             makeSortedList({tr("Checkpoint"), tr("Flow")}, u"UsersPane_CheckPoints"_s));
    addRight(*grid, VisibleGroups, tr("Display progress information for jobs in these groups"), tr("All groups"),
             makeSortedList({tr("Group")}));
    m_rights[VisibleGroups].list->setToolTip(tr("This counts only for users of the group with the role \"Job Manager\"."));

    connect(m_list, &QTreeWidget::currentItemChanged, this, &GroupsSection::showGroup);
    connect(m_name, &QLineEdit::textChanged, this, [this] { GuiLib::showRefusal(*m_name, *m_nameFault, faultInName()); });
    GuiLib::whenEdited(*m_name, *this, &GroupsSection::rename);
    connect(m_add, &QPushButton::clicked, this, &GroupsSection::addGroup);
    connect(m_remove, &QPushButton::clicked, this, &GroupsSection::removeGroup);
}

// The kind is the index into m_rights and listNames and also the grid column, so the enum values
// have to stay 0 to 2 in the order of the names here.
void GroupsSection::addRight(QGridLayout &grid, RightKind kind, const QString &title, const QString &allText, QTreeWidget *list)
{
    const char *const listNames[] = {"submitPoints", "checkpoints", "visibleGroups"};
    m_rights[kind] = {new QCheckBox(allText), list};
    list->setObjectName(QLatin1String(listNames[kind]));
    list->setAccessibleName(title);
    auto *label = new QLabel(title);
    label->setWordWrap(true);
    grid.addWidget(label, 1, kind, Qt::AlignBottom);
    grid.addWidget(m_rights[kind].all, 2, kind);
    grid.addWidget(list, 3, kind);
    grid.setRowStretch(3, 1);
    grid.setColumnStretch(kind, 1);
    // clicked comes only from the user, so showRights can set the box with setChecked without
    // granting anything.
    connect(m_rights[kind].all, &QCheckBox::clicked, this, [this, kind](bool isOn) { grantAll(kind, isOn); });
    // itemChanged comes for changes made by code, too. grantAll depends on that, and addRightRow
    // has to avoid it.
    connect(list, &QTreeWidget::itemChanged, this, [this, kind](const QTreeWidgetItem *row) { grant(kind, *row); });
}

// Selects the group with this name. An empty name keeps the current group, whose name must be read
// before the list and m_groups are replaced.
void GroupsSection::reload(QString name)
{
    if (const QuillonGroup *before = selectedGroup(); before && name.isEmpty())
        name = before->getGroupName();
    {
        // Without this, a change of the current row would call showGroup while rows and m_groups
        // don't match yet.
        const QSignalBlocker quiet(m_list);
        m_list->clear();
        m_groups = m_database.getGroups();
        for (int index = 0; index < m_groups.size(); ++index) {
            auto *row = new GuiLib::SortedRow(QStringList(m_groups[index].getGroupName()));
            row->setData(0, Qt::UserRole, index);
            row->setIcon(0, GuiLib::icon(u"users"_s));
            m_list->addTopLevelItem(row);
        }
        // When the name is gone, as after a removal, the first row is taken; an empty list leaves
        // no current row.
        m_list->setCurrentItem(m_list->findItems(name, Qt::MatchExactly).value(0, m_list->topLevelItem(0)));
    }
    showGroup();
}

// Null without a current row. The pointer leads into m_groups, so it must not be used after a
// reload.
QuillonGroup *GroupsSection::selectedGroup()
{
    const QTreeWidgetItem *row = m_list->currentItem();
    return row ? &m_groups[row->data(0, Qt::UserRole).toInt()] : nullptr;
}

void GroupsSection::showGroup()
{
    const QuillonGroup *group = selectedGroup();
    m_form->setEnabled(group);
    GuiLib::setButtonEnabled(*m_remove, group, *m_list);
    setHint(group ? QString() : tr("Add a group with \"New group\". Its users see what you tick here."));
    m_title->setText(group ? group->getGroupName() : tr("[No Groups Defined]"));
    GuiLib::showText(*m_name, group ? group->getGroupName() : QString());
    showRights();
}

// Also runs without a group: the boxes are then cleared and the lists stay empty.
void GroupsSection::showRights()
{
    const QuillonGroup *group = selectedGroup();
    const bool hasAll[] = {group && group->allSubmitPoints(), group && group->allCheckpoints(), group && group->allGroups()};
    for (const RightKind kind : {SubmitPoints, Checkpoints, VisibleGroups}) {
        m_rights[kind].all->setChecked(hasAll[kind]);
        m_rights[kind].list->setEnabled(!hasAll[kind]);
        m_rights[kind].list->clear();
    }
    if (!group)
        return;
    // The old rows are gone by now, so none is left with an index into the previous m_points.
    m_points = m_database.getPoints();
    const QList<ZECore::QuillonPoint> points = group->getPermissionPoints();
    for (int index = 0; index < m_points.size(); ++index) {
        const ZECore::QuillonPoint &point = m_points[index];
        const RightKind kind = point.getType() == ZECore::QuillonPoint::Checkpoint ? Checkpoints : SubmitPoints;
        // Points whose element has no name get no row, but the others keep their index: if point 1
        // of 0 to 2 is left out, the rows carry 0 and 2. With "all" granted, every row is ticked.
        if (const QString element = m_flows.elementName(point.getFlowId(), point.getElementId()); !element.isEmpty())
            addRightRow(kind, {element, m_flows.flowNameById(point.getFlowId())}, index, hasAll[kind] || points.contains(point));
    }
    const QList<QuillonGroup> visible = group->getPermissionGroups();
    for (int index = 0; index < m_groups.size(); ++index)
        addRightRow(VisibleGroups, {m_groups[index].getGroupName()}, index,
                    hasAll[VisibleGroups] || visible.contains(m_groups[index]));
}

void GroupsSection::addRightRow(RightKind kind, const QStringList &texts, int index, bool isGranted)
{
    auto *row = new GuiLib::SortedRow(texts);
    row->setData(0, Qt::UserRole, index);
    // Set before the row joins the list, so that filling it does not call grant.
    row->setCheckState(0, isGranted ? Qt::Checked : Qt::Unchecked);
    m_rights[kind].list->addTopLevelItem(row);
}

// Taking away "all" takes away the single rights of that kind too.
void GroupsSection::grantAll(RightKind kind, bool isGranted)
{
    // In the order of RightKind, which is the index.
    constexpr bool (QuillonGroup::*setters[])(bool) = {&QuillonGroup::setAllSubmitPoints, &QuillonGroup::setAllCheckpoints,
                                                       &QuillonGroup::setAllGroups};
    const bool isStored = (selectedGroup()->*setters[kind])(isGranted);
    const QTreeWidget *list = m_rights[kind].list;
    // Under "all" every row was ticked, so unticking each one emits itemChanged and grant
    // withdraws that right: three rows make three calls. If the setter failed, the single rights
    // are left alone.
    if (isStored && !isGranted)
        for (QTreeWidgetItem *row : list->findItems({}, Qt::MatchContains))
            row->setCheckState(0, Qt::Unchecked);
    showRights();
    checkStored(isStored);
}

void GroupsSection::grant(RightKind kind, const QTreeWidgetItem &row)
{
    QuillonGroup *group = selectedGroup();
    // An index into m_groups for visible groups, otherwise into m_points, which submit points and
    // checkpoints share.
    const int index = row.data(0, Qt::UserRole).toInt();
    const bool isGranted = row.checkState(0) == Qt::Checked;
    if (kind == VisibleGroups && isGranted)
        checkStored(group->setPermissionGroup(m_groups[index]));
    else if (kind == VisibleGroups)
        checkStored(group->unsetPermissionGroup(m_groups[index]));
    else if (isGranted)
        checkStored(group->setPermissionPoint(m_points[index]));
    else
        checkStored(group->unsetPermissionPoint(m_points[index]));
}

// What is not stored must not look so. The rows are filled later, since this may be the signal of one of them.
void GroupsSection::checkStored(bool isStored)
{
    if (isStored)
        return;
    // A direct call would delete the rows that the loop in grantAll has yet to visit.
    QMetaObject::invokeMethod(this, &GroupsSection::showRights, Qt::QueuedConnection);
    GuiLib::tell(tr("Groups"), tr("The rights cannot be stored."));
}

// These are the names as of the last reload or rename here, not a fresh look into the database.
QStringList GroupsSection::names() const
{
    QStringList all;
    for (const QuillonGroup &group : m_groups)
        all << group.getGroupName();
    return all;
}

// An empty result means no fault. The group's own name is let through first, since names()
// contains it as well: " Sales " is fine for the group "Sales".
QString GroupsSection::faultInName()
{
    const QuillonGroup *group = selectedGroup();
    const QString name = m_name->text().trimmed();
    if (!group || name == group->getGroupName())
        return {};
    if (name.isEmpty())
        return tr("A group needs a name.");
    return names().contains(name) ? tr("Another group has this name.") : QString();
}

void GroupsSection::rename()
{
    QuillonGroup *group = selectedGroup();
    const QString name = m_name->text().trimmed();
    if (!group || name == group->getGroupName())
        return;
    // A faulty name never reaches setGroupName and does not count as failed. In either case the
    // row and the field go back to the name that the group has.
    const bool hasFailed = faultInName().isEmpty() && !group->setGroupName(name);
    m_list->currentItem()->setText(0, group->getGroupName());
    showGroup();
    emit groupsChanged();
    if (hasFailed)
        GuiLib::tell(tr("Groups"), tr("The group cannot be stored."));
}

void GroupsSection::addGroup()
{
    reload(); // Another designer may have just used the next name.
    const QString name = GuiLib::numberedName(tr("New Group "), names());
    if (!m_database.createGroup(name))
        return GuiLib::tell(tr("Groups"), tr("The group cannot be stored."));
    reload(name);
    emit groupsChanged();
    // With the text selected, typing replaces the proposed name at once.
    m_name->setFocus();
    m_name->selectAll();
}

QFuture<void> GroupsSection::removeGroup()
{
    // A copy, because m_groups may be replaced while the question is open.
    const QuillonGroup group = *selectedGroup();
    GuiLib::Question question;
    question.title = tr("Remove group");
    question.text =
        tr("Are you sure you want to remove the group '%1'? Its users stay, without rights.").arg(group.getGroupName());
    question.buttons << tr("Remove") << tr("Cancel");
    const auto answer = co_await GuiLib::ask(question);
    // Closing the question without an answer also keeps the group.
    if (answer != 0)
        co_return;
    m_database.removeGroup(group);
    reload();
    emit groupsChanged();
    // Whether the removal worked is seen from the reloaded groups: the name must be gone.
    if (names().contains(group.getGroupName()))
        GuiLib::tell(tr("Groups"), tr("The group cannot be removed."));
}

} // namespace Pictora
