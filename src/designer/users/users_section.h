#pragma once

#include "corekit/users/user_db.h"
#include "designer/users/list_section.h"

#include <QFuture>

#include <functional>

class QComboBox;
class QLineEdit;
class QTreeWidgetItem;

namespace Pictora {

// At a login, the password begins behind a colon, and the name of the client program behind a semicolon.
bool isFitForLogin(const QString &name);

// The users with their names, addresses, roles, groups and passwords. A name or address that cannot be stored turns red while
// it is typed, with the reason beside it, and the stored one comes back when the field is left.
class UsersSection : public ListSection
{
    Q_OBJECT

public:
    explicit UsersSection(ZECore::ClientUserDBManager &database);

    // Reads the database again, and selects the user of that name, or else those that were selected. False, and nothing changes,
    // when it can't be read to its end.
    bool reload(const QString &name = {});

    const QList<ZECore::QuillonUser> &users() const { return m_users; }

    void addUser(const ZECore::QuillonGroup &group);

signals:
    // The user wants a new user, for whom somebody has to choose the group.
    void newUserWanted();

private:
    void makeForm();
    ZECore::QuillonUser &userOf(const QTreeWidgetItem &row);

    QList<ZECore::QuillonUser> selectedUsers();

    // Null also when several are selected.
    ZECore::QuillonUser *selectedUser();

    void fillRow(QTreeWidgetItem &row);
    void showUser();
    QStringList names() const;

    // Why the text can't be stored. Empty when it can.
    QString faultInName();
    QString faultInEmail() const;

    // Stores what was typed, as far as it can be accepted.
    void takeTexts();

    // Stores a change of the selected user, or tells that it failed. The form then shows what is stored.
    void change(const std::function<void(ZECore::QuillonUser &)> &edit);

    QFuture<void> removeUsers();
    QFuture<void> askForPassword();

    ZECore::ClientUserDBManager &m_database;
    QList<ZECore::QuillonUser> m_users;
    QList<ZECore::QuillonGroup> m_groups;
    QLineEdit *m_name;
    QLabel *m_nameFault;
    QLineEdit *m_fullName;
    QLineEdit *m_email;
    QLabel *m_emailFault;
    QComboBox *m_role;
    QComboBox *m_group;
};

} // namespace Pictora
