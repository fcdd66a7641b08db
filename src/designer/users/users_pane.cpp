#include "designer/users/users_pane.h"

#include "corekit/values/validators.h"
#include "designer/users/users_file.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/widgets/tones.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QScopedValueRollback>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::QuillonGroup, ZECore::QuillonUser, ZECore::UserRole;

namespace Pictora {

namespace {

const QStringList roleWords{u"Operator"_s, u"JobManager"_s, u"Administrator"_s};

QString freeName(const QString &wanted, const QListWidget &taken)
{
    QString name = wanted;
    for (int number = 1; !taken.findItems(name, Qt::MatchFixedString).isEmpty(); ++number)
        name = wanted + u' ' + QString::number(number);
    return name;
}

void select(QListWidget &list, const QString &text)
{
    const QList<QListWidgetItem *> found = list.findItems(text, Qt::MatchExactly);
    list.setCurrentItem(found.isEmpty() ? list.item(0) : found.first());
}

QListWidget *makeList(const QString &name)
{
    auto *list = new QListWidget;
    list->setObjectName(name);
    return list;
}

QVBoxLayout *withButtons(QListWidget *list, QPushButton *add, QPushButton *remove)
{
    for (QPushButton *button : {add, remove})
        button->setAutoDefault(false);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(space(2));
    buttons->addWidget(add);
    buttons->addWidget(remove);
    buttons->addStretch();
    auto *column = new QVBoxLayout;
    column->setSpacing(space(2));
    column->addWidget(list, 1);
    column->addLayout(buttons);
    return column;
}

QWidget *makeSection(const QString &title, QLayout *list, QWidget *form)
{
    auto *heading = new QLabel(title);
    QFont font = heading->font();
    font.setWeight(QFont::DemiBold);
    heading->setFont(font);
    auto *section = new QWidget;
    auto *grid = new QGridLayout(section);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(space(6));
    grid->setVerticalSpacing(space(2));
    grid->addWidget(heading, 0, 0);
    grid->addLayout(list, 1, 0);
    grid->addWidget(form, 1, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 3);
    return section;
}

void refuse(QLineEdit &line, bool isRefused)
{
    QPalette colours;
    if (isRefused)
        colours.setColor(QPalette::Base, GuiLib::tone(GuiLib::Tone::RefusedInput));
    line.setPalette(colours);
}

} // namespace

UsersPane::UsersPane(FlowManager &flows, OstrelConnection &connection, QWidget *parent)
    : QWidget(parent), m_flows(flows), m_connection(connection)
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(space(4), space(4), space(4), space(4));
    column->setSpacing(space(6));
    column->addWidget(makeUsers(), 1);
    column->addWidget(makeGroups(), 1);
    connect(&flows, &FlowManager::pointsChanged, this, [this] {
        if (!isVisible())
            return;
        updatePoints();
        if (const QuillonGroup *chosen = group())
            showPoints(*chosen); // nothing else: somebody may be typing
    });
}

QWidget *UsersPane::makeUsers()
{
    m_userList = makeList(u"users"_s);
    m_userList->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_name = new QLineEdit;
    m_name->setObjectName(u"userName"_s);
    m_fullName = new QLineEdit;
    m_fullName->setObjectName(u"fullName"_s);
    m_email = new QLineEdit;
    m_role = new QComboBox;
    m_role->addItems({tr("Operator"), tr("Job Manager"), tr("Administrator")});
    m_userGroup = new QComboBox;
    m_userGroup->setObjectName(u"userGroup"_s);
    auto *password = new QPushButton(tr("Set Password"));
    auto *add = new QPushButton(tr("New user")), *remove = new QPushButton(tr("Remove"));
    add->setObjectName(u"newUser"_s);

    m_userForm = new QWidget;
    auto *room = new QHBoxLayout(m_userForm);
    room->setContentsMargins(0, 0, 0, 0);
    auto *form = new QFormLayout;
    room->addLayout(form, 2);
    room->addStretch(1);
    password->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    form->addRow(tr("User"), m_name);
    form->addRow(tr("Full user name"), m_fullName);
    form->addRow(tr("Email address"), m_email);
    form->addRow(tr("Role"), m_role);
    form->addRow(tr("Group"), m_userGroup);
    form->addRow(tr("Password"), password);

    connect(m_userList, &QListWidget::itemSelectionChanged, this, &UsersPane::showUser);
    for (QLineEdit *line : {m_name, m_fullName, m_email})
        connect(line, &QLineEdit::editingFinished, this, &UsersPane::storeUser);
    for (QComboBox *choice : {m_role, m_userGroup})
        connect(choice, &QComboBox::activated, this, &UsersPane::storeUser);
    connect(add, &QPushButton::clicked, this, &UsersPane::addUser);
    connect(remove, &QPushButton::clicked, this, &UsersPane::removeUsers);
    connect(password, &QPushButton::clicked, this, &UsersPane::setPassword);
    return makeSection(tr("Users"), withButtons(m_userList, add, remove), m_userForm);
}

QWidget *UsersPane::makeGroups()
{
    m_groupList = makeList(u"groups"_s);
    m_groupName = new QLineEdit;
    m_groupName->setObjectName(u"groupName"_s);
    auto *add = new QPushButton(tr("New group")), *remove = new QPushButton(tr("Remove"));
    add->setObjectName(u"newGroup"_s);
    remove->setObjectName(u"removeGroup"_s);
    m_groupForm = new QWidget;
    auto *rights = new QGridLayout(m_groupForm);
    rights->setContentsMargins(0, 0, 0, 0);
    rights->setHorizontalSpacing(space(4));
    rights->addWidget(m_groupName, 0, 0);
    rights->setRowStretch(3, 1);
    const auto addRight = [&](const QString &title, const QString &all, const QString &name, QCheckBox *&allBox,
                              QListWidget *&list, bool (QuillonGroup::*setAll)(bool)) {
        list = makeList(name);
        allBox = new QCheckBox(all);
        auto *label = new QLabel(title);
        label->setWordWrap(true);
        const int column = rights->itemAtPosition(1, 0) ? rights->columnCount() : 0;
        rights->addWidget(label, 1, column, Qt::AlignBottom);
        rights->addWidget(allBox, 2, column);
        rights->addWidget(list, 3, column);
        rights->setColumnStretch(column, 1);
        connect(allBox, &QCheckBox::clicked, this, [this, setAll](bool on) {
            if (QuillonGroup *chosen = group())
                checkStored((chosen->*setAll)(on));
            showGroup();
        });
    };
    addRight(tr("Can submit jobs to these submit points"), tr("All submit points"), u"submitPoints"_s, m_allSubmitPoints,
             m_submitPoints, &QuillonGroup::setAllSubmitPoints);
    addRight(tr("Can manage jobs for these checkpoints"), tr("All checkpoints"), u"checkpoints"_s, m_allCheckpoints,
             m_checkpoints, &QuillonGroup::setAllCheckpoints);
    addRight(tr("Display progress information for jobs in these groups"), tr("All groups"), u"visibleGroups"_s, m_allGroups,
             m_visibleGroups, &QuillonGroup::setAllGroups);

    connect(m_groupList, &QListWidget::currentRowChanged, this, &UsersPane::showGroup);
    connect(m_groupName, &QLineEdit::editingFinished, this, [this] {
        const QString name = m_groupName->text().trimmed();
        QuillonGroup *chosen = group();
        if (!chosen || name == chosen->getGroupName())
            return;
        const bool isTaken = name.isEmpty() || !chosen->setGroupName(name);
        refuse(*m_groupName, isTaken);
        if (!isTaken)
            reload();
    });
    connect(add, &QPushButton::clicked, this, &UsersPane::addGroup);
    connect(remove, &QPushButton::clicked, this, &UsersPane::removeGroup);
    for (QListWidget *points : {m_submitPoints, m_checkpoints})
        connect(points, &QListWidget::itemChanged, this, [this](const QListWidgetItem *item) {
            QuillonGroup *chosen = group();
            const ZECore::QuillonPoint point(item->data(Qt::UserRole).toString(), item->data(Qt::UserRole + 1).toString(),
                                             item->listWidget() == m_submitPoints ? ZECore::QuillonPoint::SubmitPoint
                                                                                  : ZECore::QuillonPoint::Checkpoint);
            if (m_isShowing || !chosen)
                return;
            const bool isOn = item->checkState() == Qt::Checked;
            checkStored(isOn ? chosen->setPermissionPoint(point) : chosen->unsetPermissionPoint(point));
        });
    connect(m_visibleGroups, &QListWidget::itemChanged, this, [this](const QListWidgetItem *item) {
        QuillonGroup *chosen = group();
        if (m_isShowing || !chosen)
            return;
        const QuillonGroup other = m_groups[m_visibleGroups->row(item)];
        const bool isOn = item->checkState() == Qt::Checked;
        checkStored(isOn ? chosen->setPermissionGroup(other) : chosen->unsetPermissionGroup(other));
    });
    return makeSection(tr("Groups"), withButtons(m_groupList, add, remove), m_groupForm);
}

void UsersPane::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    load();
}

QFuture<bool> UsersPane::load()
{
    setEnabled(false); // what is typed until then would be lost
    const auto path = co_await m_connection.getUserDatabase();
    const bool isOpen = path && m_database.openDatabase(*path);
    if (isOpen) {
        updatePoints();
        reload();
    }
    setEnabled(isOpen);
    co_return isOpen;
}

void UsersPane::updatePoints()
{
    QList<ZECore::QuillonPoint> points;
    for (const QuillonPoint &point : m_flows.collectSubmitPoints())
        points.append({point.flowId, point.elementId,
                       point.isCheckpoint ? ZECore::QuillonPoint::Checkpoint : ZECore::QuillonPoint::SubmitPoint});
    m_database.updatePoints(points);
}

void UsersPane::reload(const QString &user, const QString &group)
{
    const QuillonUser *lastUser = this->user();
    const QuillonGroup *lastGroup = this->group();
    const QString userName = user.isEmpty() && lastUser ? lastUser->userName : user,
                  groupName = group.isEmpty() && lastGroup ? lastGroup->getGroupName() : group;
    m_users = m_database.getUsers();
    m_groups = m_database.getGroups();
    m_isShowing = true;
    m_userList->clear();
    m_groupList->clear();
    m_userGroup->clear();
    for (const QuillonUser &each : m_users)
        m_userList->addItem(new QListWidgetItem(GuiLib::icon(u"user"_s), each.userName));
    for (const QuillonGroup &each : m_groups) {
        m_groupList->addItem(new QListWidgetItem(GuiLib::icon(u"users"_s), each.getGroupName()));
        m_userGroup->addItem(each.getGroupName());
    }
    m_isShowing = false;
    select(*m_userList, userName);
    select(*m_groupList, groupName);
    showUser();
    showGroup();
}

QuillonUser *UsersPane::user()
{
    const QList<QListWidgetItem *> selected = m_userList->selectedItems();
    return selected.size() == 1 ? &m_users[m_userList->row(selected.first())] : nullptr;
}

QuillonGroup *UsersPane::group()
{
    const int row = m_groupList->currentRow();
    return row >= 0 && row < m_groups.size() ? &m_groups[row] : nullptr;
}

void UsersPane::showUser()
{
    const QuillonUser *chosen = m_isShowing ? nullptr : user();
    m_userForm->setEnabled(chosen);
    m_name->setText(chosen ? chosen->userName : QString());
    m_fullName->setText(chosen ? chosen->fullName : QString());
    m_email->setText(chosen ? QString(chosen->email).replace(u'|', u"; "_s) : QString());
    m_role->setCurrentIndex(chosen ? int(chosen->role) : -1);
    const std::optional<QuillonGroup> usersGroup = chosen ? chosen->getGroup() : std::nullopt;
    m_userGroup->setCurrentIndex(usersGroup ? m_userGroup->findText(usersGroup->getGroupName()) : -1);
    refuse(*m_name, false);
    refuse(*m_email, false);
}

void UsersPane::storeUser()
{
    QuillonUser *chosen = user();
    if (!chosen)
        return;
    QuillonUser changed = *chosen;
    const ZECore::EmailsValidator validator(u";"_s);
    const QStringList addresses = ZECore::splitAddresses(m_email->text());
    const bool isMailRight = ZECore::isAcceptable(validator, addresses.join(u';'));
    refuse(*m_email, !isMailRight);
    changed.userName = m_name->text().trimmed();
    changed.fullName = m_fullName->text();
    changed.role = UserRole(m_role->currentIndex());
    if (isMailRight)
        changed.email = addresses.join(u'|');
    if (const int row = m_userGroup->currentIndex(); row >= 0)
        changed.setGroup(m_groups[row]);
    const bool isStored = !changed.userName.isEmpty() && changed.submit();
    refuse(*m_name, !isStored);
    if (!isStored)
        return;
    *chosen = changed;
    m_userList->selectedItems().first()->setText(changed.userName);
}

void UsersPane::addUser()
{
    if (m_groups.isEmpty())
        addGroup();
    const QString name = freeName(tr("New user"), *m_userList);
    const QuillonGroup *chosen = group();
    if (!chosen || !m_database.createUser(name, *chosen))
        return GuiLib::tell(tr("New user"), tr("The user cannot be stored."));
    reload(name);
    m_name->setFocus();
    m_name->selectAll();
}

void UsersPane::addGroup()
{
    const QString name = freeName(tr("New group"), *m_groupList);
    if (m_database.createGroup(name))
        reload({}, name);
}

QFuture<void> UsersPane::removeUsers()
{
    QList<QuillonUser> leaving;
    for (const QListWidgetItem *item : m_userList->selectedItems())
        leaving << m_users[m_userList->row(item)];
    const GuiLib::Question question{
        tr("Remove users"), tr("This will remove multiple users. Are you sure?"), {tr("Remove"), tr("Cancel")}, {}};
    if (leaving.size() > 1)
        if (const auto answer = co_await GuiLib::ask(question); answer != 0)
            co_return;
    for (const QuillonUser &each : leaving)
        m_database.removeUser(each);
    reload();
}

QFuture<void> UsersPane::removeGroup()
{
    const QuillonGroup *chosen = group();
    if (!chosen)
        co_return;
    const QString name = chosen->getGroupName();
    const GuiLib::Question question{
        tr("Remove group"),
        tr("Are you sure you want to remove the group '%1'? Its users stay, without rights.").arg(name),
        {tr("Remove"), tr("Cancel")},
        {}};
    const auto answer = co_await GuiLib::ask(question);
    for (const QuillonGroup &each : answer == 0 ? m_database.getGroups() : QList<QuillonGroup>())
        if (each.getGroupName() == name)
            m_database.removeGroup(each);
    reload();
}

QFuture<void> UsersPane::setPassword()
{
    if (!user())
        co_return;
    const QString name = user()->userName;
    GuiLib::Shown<GuiLib::NewPasswordDialog> dialog(tr("Define user password"), tr("New password of %1").arg(name), false);
    const auto accepted = co_await dialog.accepted();
    QuillonUser *chosen = user();
    if (accepted != true || !chosen || chosen->userName != name)
        co_return;
    QuillonUser changed = *chosen;
    changed.setPassword(dialog->password());
    if (changed.submit())
        *chosen = changed;
    else
        GuiLib::tell(tr("Set Password"), tr("The password cannot be stored."));
}

void UsersPane::showGroup()
{
    const QuillonGroup *chosen = m_isShowing ? nullptr : group();
    m_groupForm->setEnabled(chosen);
    m_groupName->setText(chosen ? chosen->getGroupName() : QString());
    refuse(*m_groupName, false);
    if (!chosen)
        return;
    const QScopedValueRollback showing(m_isShowing, true);
    m_allSubmitPoints->setChecked(chosen->allSubmitPoints());
    m_allCheckpoints->setChecked(chosen->allCheckpoints());
    m_allGroups->setChecked(chosen->allGroups());
    m_submitPoints->setEnabled(!chosen->allSubmitPoints());
    m_checkpoints->setEnabled(!chosen->allCheckpoints());
    m_visibleGroups->setEnabled(!chosen->allGroups());
    showPoints(*chosen);
    m_visibleGroups->clear();
    const QList<QuillonGroup> permitted = chosen->getPermissionGroups();
    for (const QuillonGroup &each : m_groups) {
        auto *row = new QListWidgetItem(each.getGroupName(), m_visibleGroups);
        row->setCheckState(chosen->allGroups() || permitted.contains(each) ? Qt::Checked : Qt::Unchecked);
    }
}

// What isn't stored doesn't look so. Later: this may be the signal of a row that goes with it.
void UsersPane::checkStored(bool areRightsStored)
{
    if (areRightsStored)
        return;
    QMetaObject::invokeMethod(this, &UsersPane::showGroup, Qt::QueuedConnection);
    GuiLib::tell(tr("Groups"), tr("The rights cannot be stored."));
}

void UsersPane::showPoints(const QuillonGroup &group)
{
    const QScopedValueRollback showing(m_isShowing, true);
    fillPoints(*m_submitPoints, ZECore::QuillonPoint::SubmitPoint, group);
    fillPoints(*m_checkpoints, ZECore::QuillonPoint::Checkpoint, group);
}

void UsersPane::fillPoints(QListWidget &list, ZECore::QuillonPoint::PointType type, const QuillonGroup &group)
{
    list.clear();
    const QList<ZECore::QuillonPoint> permitted = group.getPermissionPoints();
    const bool hasAll = type == ZECore::QuillonPoint::SubmitPoint ? group.allSubmitPoints() : group.allCheckpoints();
    for (const ZECore::QuillonPoint &point : m_database.getPoints()) {
        const QString flow = m_flows.flowNameById(point.getFlowId()),
                      element = m_flows.elementName(point.getFlowId(), point.getElementId());
        if (point.getType() != type || element.isEmpty())
            continue;
        auto *row = new QListWidgetItem(flow + u" – "_s + element, &list);
        row->setData(Qt::UserRole, point.getFlowId());
        row->setData(Qt::UserRole + 1, point.getElementId());
        row->setCheckState(hasAll || permitted.contains(point) ? Qt::Checked : Qt::Unchecked);
    }
}

QFuture<void> UsersPane::exportUsers()
{
    const auto chosen = co_await GuiLib::choose(GuiLib::Choose::SaveFile, tr("Export users"),
                                                tr("Tidewell users") + u" (*.xml);;"_s + tr("Tidewell users") + u" (*.txt)"_s,
                                                u"UsersPane/Export"_s);
    if (!chosen || chosen->isEmpty())
        co_return;
    if (const auto isOpen = co_await load(); isOpen != true) {
        GuiLib::tell(tr("Export users"), tr("The users cannot be read."));
        co_return;
    }
    QList<UserEntry> users;
    for (const QuillonUser &each : m_database.getUsers()) {
        const std::optional<QuillonGroup> usersGroup = each.getGroup();
        users.append({each.userName, each.fullName, each.email, roleWords.value(int(each.role)),
                      usersGroup ? usersGroup->getGroupName() : QString(), each.getUserPassword()});
    }
    if (!writeUsers(chosen->first(), users))
        GuiLib::tell(tr("Export users"), tr("The file cannot be written."), *chosen);
}

QFuture<void> UsersPane::importUsers()
{
    const auto chosen = co_await GuiLib::choose(GuiLib::Choose::OpenFile, tr("Import users"),
                                                tr("Tidewell users") + u" (*.xml *.txt)"_s, u"UsersPane/Import"_s);
    if (!chosen || chosen->isEmpty())
        co_return;
    if (const auto isOpen = co_await load(); isOpen != true) {
        GuiLib::tell(tr("Import users"), tr("The users cannot be read."));
        co_return;
    }
    const QList<UserEntry> users = readUsers(chosen->first()).value_or(QList<UserEntry>());
    QStringList refused;
    for (const UserEntry &entry : users) {
        const auto isNamed = [&entry](const QuillonGroup &each) { return each.getGroupName() == entry.group; };
        const auto known = std::find_if(m_groups.begin(), m_groups.end(), isNamed);
        std::optional<QuillonUser> made = known == m_groups.end() ? std::nullopt : m_database.createUser(entry.name, *known);
        if (!made) {
            refused << entry.name;
            continue;
        }
        made->fullName = entry.fullName;
        made->email = entry.email;
        const auto isNamedRole = [&entry](const QString &word) { return word.compare(entry.role, Qt::CaseInsensitive) == 0; };
        const auto role = std::find_if(roleWords.begin(), roleWords.end(), isNamedRole);
        made->role = role == roleWords.end() ? UserRole::Operator : UserRole(role - roleWords.begin());
        made->setPassword(entry.password);
        if (!made->submit()) {
            m_database.removeUser(*made);
            refused << entry.name;
        }
    }
    if (users.isEmpty())
        GuiLib::tell(tr("Import users"), tr("The file holds no users."), *chosen);
    else if (!refused.isEmpty())
        GuiLib::tell(tr("Import users"), tr("These users exist already, or their group doesn't:"), refused);
    reload();
}

} // namespace Pictora
