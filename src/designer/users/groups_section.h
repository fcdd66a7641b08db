#pragma once

#include "corekit/users/user_db.h"
#include "designer/users/list_section.h"

#include <QFuture>

#include <array>

class QCheckBox;
class QGridLayout;
class QLineEdit;
class QTreeWidgetItem;

namespace Pictora {

class FlowManager;

// The groups, and what the users of the selected one may do.
class GroupsSection : public ListSection
{
    Q_OBJECT

public:
    GroupsSection(ZECore::ClientUserDBManager &database, const FlowManager &flows);

    // Reads the database again, and selects the group of that name, or else the one that was selected.
    void reload(QString name = {});

    // Reads the submit points and checkpoints again, and leaves what is being typed alone.
    void showRights();

    // Null only when there is no group.
    ZECore::QuillonGroup *selectedGroup();

signals:
    // A group was added, renamed or removed.
    void groupsChanged();

private:
    enum RightKind { SubmitPoints, Checkpoints, VisibleGroups };

    // A box for all of a kind, and the list of single ones.
    struct Right
    {
        QCheckBox *all = nullptr;
        QTreeWidget *list = nullptr;
    };

    void addRight(QGridLayout &grid, RightKind kind, const QString &title, const QString &allText, QTreeWidget *list);
    void showGroup();
    void addRightRow(RightKind kind, const QStringList &texts, int index, bool isGranted);
    void grantAll(RightKind kind, bool isGranted);
    void grant(RightKind kind, const QTreeWidgetItem &row);
    void checkStored(bool isStored);
    QStringList names() const;

    // Why the group can't have this name. Empty when it can.
    QString faultInName();

    void rename();
    void addGroup();
    QFuture<void> removeGroup();

    ZECore::ClientUserDBManager &m_database;
    const FlowManager &m_flows;
    QList<ZECore::QuillonGroup> m_groups;
    QList<ZECore::QuillonPoint> m_points;
    QLineEdit *m_name;
    QLabel *m_nameFault;
    std::array<Right, 3> m_rights;
};

} // namespace Pictora
