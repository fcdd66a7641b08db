#include "designer/users/users_section.h"

#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/widgets/numbered_name.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using ZECore::QuillonGroup, ZECore::QuillonUser;

namespace Pictora {

bool isFitForLogin(const QString &name)
{
    return !name.contains(u':') && !name.contains(u';');
}

UsersSection::UsersSection(ZECore::ClientUserDBManager &database)
    : ListSection(tr("Users"), {tr("User"), tr("Group")}, tr("New user"), u"UsersPane"_s), m_database(database),
      m_name(new QLineEdit), m_nameFault(new QLabel), m_fullName(new QLineEdit), m_email(new QLineEdit), m_emailFault(new QLabel),
      m_role(new QComboBox), m_group(new QComboBox)
{
    m_list->setObjectName(u"users"_s);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_add->setObjectName(u"newUser"_s);
    m_remove->setObjectName(u"removeUser"_s);
    m_title->setObjectName(u"userTitle"_s);
    makeForm();
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &UsersSection::showUser);
    connect(m_add, &QPushButton::clicked, this, &UsersSection::newUserWanted);
    connect(m_remove, &QPushButton::clicked, this, &UsersSection::removeUsers);
    connect(m_name, &QLineEdit::textChanged, this, [this] { GuiLib::showRefusal(*m_name, *m_nameFault, faultInName()); });
    connect(m_email, &QLineEdit::textChanged, this, [this] { GuiLib::showRefusal(*m_email, *m_emailFault, faultInEmail()); });
    for (const QLineEdit *line : {m_name, m_fullName, m_email})
        GuiLib::whenEdited(*line, *this, &UsersSection::takeTexts);
    connect(m_role, &QComboBox::activated, this,
            [this](int role) { change([role](QuillonUser &user) { user.role = ZECore::UserRole(role); }); });
    connect(m_group, &QComboBox::activated, this,
            [this](int row) { change([this, row](QuillonUser &user) { user.setGroup(m_groups[row]); }); });
}

void UsersSection::makeForm()
{
    m_name->setObjectName(u"userName"_s);
    m_fullName->setObjectName(u"fullName"_s);
    m_email->setObjectName(u"email"_s);
    m_group->setObjectName(u"userGroup"_s);
    m_nameFault->setObjectName(u"userNameFault"_s);
    for (QLabel *fault : {m_nameFault, m_emailFault})
        fault->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // A text must not make the field narrower.
    m_role->addItems({tr("Operator"), tr("Job Manager"), tr("Administrator")});
    m_role->setToolTip(tr("Operators see their own jobs and those at their checkpoints.\n"
                          "Job managers also see the jobs of the groups that are ticked for their own group.\n"
                          "Administrators see all jobs."));
    auto *password = new QPushButton(tr("Set Password"));
    password->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    connect(password, &QPushButton::clicked, this, &UsersSection::askForPassword);
    auto *form = new QGridLayout(m_form);
    form->setContentsMargins(0, 0, 0, 0);
    form->setColumnStretch(1, 2);
    form->setColumnStretch(2, 1);
    const auto addLine = [form](const QString &text, QWidget *field, QWidget *fault = nullptr) {
        const int row = form->rowCount();
        auto *label = new QLabel(text);
        label->setBuddy(field);
        form->addWidget(label, row, 0);
        form->addWidget(field, row, 1);
        if (fault)
            form->addWidget(fault, row, 2);
    };
    addLine(tr("User"), m_name, m_nameFault);
    addLine(tr("Full user name"), m_fullName);
    addLine(tr("Email address"), m_email, m_emailFault);
    addLine(tr("Role"), m_role);
    addLine(tr("Group"), m_group);
    addLine(tr("Password"), password);
    form->setRowStretch(form->rowCount(), 1);
}

bool UsersSection::reload(const QString &name)
{
    const std::optional<QList<QuillonUser>> stored = m_database.getUsers();
    if (!stored)
        return false;
    const QList<QuillonUser> before = selectedUsers();
    // Should they be gone, the arrow keys go on from the row above them, which keeps its place.
    int rowAbove = m_list->currentIndex().row();
    for (const QModelIndex &selected : m_list->selectionModel()->selectedRows())
        rowAbove = std::min(rowAbove, selected.row() - 1);
    {
        const QSignalBlocker quiet(m_list);
        m_list->clear();
        m_users = *stored;
        for (int index = 0; index < m_users.size(); ++index) {
            auto *row = new GuiLib::SortedRow;
            row->setData(0, Qt::UserRole, index);
            row->setIcon(0, GuiLib::icon(u"user"_s));
            fillRow(*row);
            m_list->addTopLevelItem(row);
            row->setSelected(name.isEmpty() ? before.contains(m_users[index]) : m_users[index].userName == name);
        }
        // Not in the place of users who are gone: the next click on "Remove" would remove somebody else.
        if (before.isEmpty() && name.isEmpty() && !m_users.isEmpty())
            m_list->topLevelItem(0)->setSelected(true);
        QTreeWidgetItem *neighbour = m_list->topLevelItem(std::min(rowAbove, m_list->topLevelItemCount() - 1));
        m_list->setCurrentItem(m_list->selectedItems().value(0, neighbour), 0, QItemSelectionModel::NoUpdate);
    }
    m_groups = m_database.getGroups();
    std::sort(m_groups.begin(), m_groups.end(), [](const QuillonGroup &one, const QuillonGroup &other) {
        return GuiLib::nameOrder().compare(one.getGroupName(), other.getGroupName()) < 0;
    });
    m_group->clear();
    for (const QuillonGroup &group : std::as_const(m_groups))
        m_group->addItem(group.getGroupName());
    m_add->setEnabled(!m_groups.isEmpty());
    m_add->setText(m_groups.isEmpty() ? tr("Add a group first") : tr("New user"));
    m_add->setToolTip(m_groups.isEmpty() ? tr("Every user belongs to a group. Make a group first.") : QString());
    showUser();
    return true;
}

QuillonUser &UsersSection::userOf(const QTreeWidgetItem &row)
{
    return m_users[row.data(0, Qt::UserRole).toInt()];
}

QList<QuillonUser> UsersSection::selectedUsers()
{
    QList<QuillonUser> users;
    for (const QTreeWidgetItem *row : m_list->selectedItems())
        users << userOf(*row);
    return users;
}

QuillonUser *UsersSection::selectedUser()
{
    const QList<QTreeWidgetItem *> selected = m_list->selectedItems();
    return selected.size() == 1 ? &userOf(*selected.first()) : nullptr;
}

void UsersSection::fillRow(QTreeWidgetItem &row)
{
    const QuillonUser &user = userOf(row);
    const std::optional<QuillonGroup> group = user.getGroup();
    row.setText(0, user.userName);
    row.setText(1, group ? group->getGroupName() : QString());
    row.setData(0, Qt::ForegroundRole, group ? QVariant() : GuiLib::tone(GuiLib::Tone::Problem));
}

void UsersSection::showUser()
{
    const QuillonUser *user = selectedUser();
    const qsizetype selected = m_list->selectedItems().size();
    m_form->setEnabled(user);
    GuiLib::setButtonEnabled(*m_remove, selected > 0, *m_list);
    if (!m_users.isEmpty())
        setHint({}); // They stay when the last group is removed.
    else
        setHint(m_groups.isEmpty() ? tr("Add a group first. Every user belongs to one.") : tr("Add a user with \"New user\"."));
    if (selected > 1)
        m_title->setText(tr("[Multi Users Selected]"));
    else if (m_users.isEmpty())
        m_title->setText(tr("[No Users Defined]"));
    else
        m_title->setText(user ? user->userName : QString());
    GuiLib::showText(*m_name, user ? user->userName : QString());
    GuiLib::showText(*m_fullName, user ? user->fullName : QString());
    GuiLib::showText(*m_email, user ? QString(user->email).replace(u'|', u"; "_s) : QString());
    m_role->setCurrentIndex(user ? int(user->role) : -1);
    const std::optional<QuillonGroup> group = user ? user->getGroup() : std::nullopt;
    m_group->setCurrentIndex(group ? int(m_groups.indexOf(*group)) : -1);
}

QStringList UsersSection::names() const
{
    QStringList all;
    for (const QuillonUser &user : m_users)
        all << user.userName;
    return all;
}

QString UsersSection::faultInName()
{
    const QuillonUser *user = selectedUser();
    const QString name = m_name->text().trimmed();
    if (!user || name == user->userName)
        return {};
    if (name.isEmpty())
        return tr("A user needs a name.");
    if (!isFitForLogin(name))
        return tr("A name can't hold ':' or ';'.");
    return names().contains(name) ? tr("Another user has this name.") : QString();
}

QString UsersSection::faultInEmail() const
{
    return ZECore::isAcceptable(ZECore::EmailsValidator(), m_email->text()) ? QString()
                                                                            : tr("This is not a valid email address.");
}

void UsersSection::takeTexts()
{
    change([this](QuillonUser &user) {
        user.fullName = m_fullName->text();
        if (faultInName().isEmpty())
            user.userName = m_name->text().trimmed();
        if (faultInEmail().isEmpty())
            user.email = ZECore::splitAddresses(m_email->text()).join(u'|');
    });
}

void UsersSection::change(const std::function<void(QuillonUser &)> &edit)
{
    QuillonUser *user = selectedUser();
    if (!user)
        return;
    QuillonUser changed = *user;
    edit(changed);
    const bool isStored = changed.submit();
    if (isStored)
        *user = changed;
    fillRow(*m_list->selectedItems().first());
    showUser();
    if (!isStored)
        GuiLib::tell(tr("Users"), tr("The user cannot be stored."));
}

void UsersSection::addUser(const QuillonGroup &group)
{
    reload(); // Another designer may have just used the next name.
    const QString name = GuiLib::numberedName(tr("New User "), names());
    if (!m_database.createUser(name, group))
        return GuiLib::tell(tr("Users"), tr("The user cannot be stored."));
    reload(name);
    m_name->setFocus();
    m_name->selectAll();
}

QFuture<void> UsersSection::removeUsers()
{
    const QList<QuillonUser> leaving = selectedUsers();
    if (leaving.size() > 1) {
        GuiLib::Question question;
        question.title = tr("Warning");
        question.text = tr("This will remove multiple users. Are you sure?");
        question.buttons << tr("Remove") << tr("Cancel");
        const auto answer = co_await GuiLib::ask(question);
        if (answer != 0)
            co_return;
    }
    for (const QuillonUser &user : leaving)
        m_database.removeUser(user);
    reload();
    QStringList staying;
    for (const QuillonUser &user : leaving)
        if (names().contains(user.userName))
            staying << user.userName;
    if (!staying.isEmpty())
        GuiLib::tell(tr("Users"), tr("These users cannot be removed:"), staying);
}

QFuture<void> UsersSection::askForPassword()
{
    if (!selectedUser())
        co_return;
    const QString name = selectedUser()->userName;
    GuiLib::Shown<GuiLib::NewPasswordDialog> dialog(tr("Define user password"), tr("New password of %1").arg(name), false);
    const auto isAccepted = co_await dialog.accepted();
    if (isAccepted == Reply::Yes && selectedUser() && selectedUser()->userName == name)
        change([password = dialog->password()](QuillonUser &user) { user.setPassword(password); });
}

} // namespace Pictora
