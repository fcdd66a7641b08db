#include "designer/users/users_pane.h"

#include "designer/users/groups_section.h"
#include "designer/users/users_file.h"
#include "designer/users/users_section.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QApplication>
#include <QLineEdit>
#include <QPointer>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::QuillonGroup, ZECore::QuillonUser, ZECore::UserRole;

namespace Pictora {

namespace {

// In the order of UserRole.
const QStringList roleWords{u"Operator"_s, u"JobManager"_s, u"Administrator"_s};

QString usersText()
{
    return UsersPane::tr("%1 users").arg(ZECore::EnvManager::displayName());
}

UserRole roleNamed(const QString &word)
{
    for (int role = 0; role < roleWords.size(); ++role)
        if (roleWords[role].compare(word, Qt::CaseInsensitive) == 0)
            return UserRole(role);
    return UserRole::Operator;
}

// False when the name is taken or not fit, or there is no such group.
bool importUser(ZECore::ClientUserDBManager &database, const UserEntry &entry)
{
    const QList<QuillonGroup> groups = database.getGroups();
    const auto group = std::find_if(groups.begin(), groups.end(),
                                    [&entry](const QuillonGroup &each) { return each.getGroupName() == entry.group; });
    if (group == groups.end() || !isFitForLogin(entry.name))
        return false;
    std::optional<QuillonUser> user = database.createUser(entry.name, *group);
    if (!user)
        return false;
    user->fullName = entry.fullName;
    user->email = entry.email;
    user->role = roleNamed(entry.role);
    user->setPassword(entry.password);
    if (user->submit())
        return true;
    database.removeUser(*user);
    return false;
}

} // namespace

UsersPane::UsersPane(FlowManager &flows, OstrelConnection &connection, QWidget *parent)
    : PolledPane(parent), m_flows(flows), m_connection(connection), m_users(new UsersSection(m_database)),
      m_groups(new GroupsSection(m_database, flows))
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(space(4), space(4), space(4), space(4));
    column->setSpacing(space(6));
    column->addWidget(m_users, 1);
    column->addWidget(m_groups, 1);
    setFocusProxy(m_users);
    connect(m_groups, &GroupsSection::groupsChanged, m_users, [this] { m_users->reload(); });
    connect(m_users, &UsersSection::newUserWanted, this, [this] {
        if (const QuillonGroup *group = m_groups->selectedGroup())
            m_users->addUser(*group);
    });
    connect(&flows, &FlowManager::pointsChanged, this, [this] {
        if (!isVisible())
            return;
        updatePoints();
        m_groups->showRights();
    });
}

void UsersPane::showEvent(QShowEvent *event)
{
    PolledPane::showEvent(event);
    load();
}

// What is being typed or chosen would be lost. The next look finds the change, too.
void UsersPane::poll()
{
    const auto *field = qobject_cast<const QLineEdit *>(QApplication::focusWidget());
    const bool isTyping = field && isAncestorOf(field) && (field->isModified() || field->hasSelectedText());
    if (isEnabled() && !isTyping && !QApplication::activePopupWidget() && m_database.hasChanged() && m_users->reload())
        showStored();
}

void UsersPane::showStored()
{
    updatePoints();
    m_groups->reload();
}

QFuture<bool> UsersPane::load()
{
    // What is typed until the answer is there would be lost.
    const QPointer<QWidget> inHand = QApplication::focusWidget();
    setEnabled(false);
    const auto path = co_await m_connection.getUserDatabase();
    if (!path || !m_database.openDatabase(*path) || !m_users->reload()) {
        GuiLib::tell(tr("Databas Error"), tr("Failed to connect to the users database."));
        co_return false;
    }
    showStored();
    setEnabled(true);
    const QWidget *now = QApplication::focusWidget();
    if (inHand && isAncestorOf(inHand))
        inHand->setFocus();
    else if (!now || !now->isVisible())
        m_users->setFocus();
    co_return true;
}

void UsersPane::updatePoints()
{
    QList<ZECore::QuillonPoint> points;
    for (const QuillonPoint &point : m_flows.collectSubmitPoints())
        points.append({point.flowId, point.elementId,
                       point.isCheckpoint ? ZECore::QuillonPoint::Checkpoint : ZECore::QuillonPoint::SubmitPoint});
    m_database.updatePoints(points);
}

QFuture<void> UsersPane::exportUsers()
{
    const QString filter = usersText() + u" (*.xml);;"_s + usersText() + u" (*.txt)"_s;
    const QString lastPathKey = u"UsersPane/Export"_s;
    const auto chosen = co_await GuiLib::choose(GuiLib::Choose::SaveFile, tr("Export users"), filter, lastPathKey,
                                                GuiLib::readDesignerSetting(lastPathKey).toString());
    if (!chosen || chosen->isEmpty())
        co_return;
    if (const auto isOpen = co_await load(); isOpen != Reply::Yes)
        co_return;
    QList<UserEntry> users;
    for (const QuillonUser &each : m_users->users()) {
        const std::optional<QuillonGroup> usersGroup = each.getGroup();
        users.append({each.userName, each.fullName, each.email, roleWords.value(int(each.role)),
                      usersGroup ? usersGroup->getGroupName() : QString(), each.getUserPassword()});
    }
    const auto problem = co_await GuiLib::inBackground(writeUsers, chosen->first(), users);
    if (!problem || !problem->isEmpty())
        GuiLib::tell(tr("Export users"), tr("The file cannot be written: %1").arg(problem.value_or(QString())), *chosen);
}

QFuture<void> UsersPane::importUsers()
{
    const auto chosen = co_await GuiLib::choose(GuiLib::Choose::OpenFile, tr("Import users"), usersText() + u" (*.xml *.txt)"_s,
                                                u"UsersPane/Import"_s);
    if (!chosen || chosen->isEmpty())
        co_return;
    if (const auto isOpen = co_await load(); isOpen != Reply::Yes)
        co_return;
    const auto read = co_await GuiLib::inBackground(readUsers, chosen->first());
    const auto users = read.value_or(std::nullopt);
    if (!users)
        co_return GuiLib::tell(tr("Import users"), tr("The file cannot be read as a list of users."), *chosen);
    QStringList refused;
    for (const UserEntry &entry : *users)
        if (!importUser(m_database, entry))
            refused << entry.name;
    if (users->isEmpty())
        GuiLib::tell(tr("Import users"), tr("The file holds no users."), *chosen);
    else if (!refused.isEmpty())
        GuiLib::tell(tr("Import users"), tr("These users exist already, their group doesn't, or their names hold ':' or ';':"),
                     refused);
    m_users->reload();
}

} // namespace Pictora
