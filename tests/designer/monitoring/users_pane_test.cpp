#include "designer/monitoring/users_pane.h"

#include "designer/shell/designer.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"

#include <gtest/gtest.h>

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

using namespace Qt::StringLiterals;

TEST(UsersPane, StoresANewGroupAndGivesNobodyTheRightsOfAnother)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    // Asks the server afresh on each call, so a change that stayed in the pane would not count. It
    // needs at least one user in the answer.
    const auto anna = [&server] {
        ZECore::ClientUserDBManager users;
        EXPECT_TRUE(users.openDatabase(server.answer(u"GetUserDatabase"_s)));
        const std::optional<ZECore::QuillonGroup> group = users.getUsers().first().getGroup();
        return users.getUsers().first().fullName + u", "_s + (group ? group->getGroupName() : u"no group"_s);
    };
    Designer designer(server.port(), server.watchdogPort());
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    auto *group = pane.findChild<QComboBox *>(u"userGroup"_s);
    ASSERT_TRUE(eventually([&] { return group->currentText() == "Prepress"_L1; }));
    QTest::keyClick(group, Qt::Key_Up);
    EXPECT_EQ(anna(), "Anna Example, Customers");

    pane.findChild<QPushButton *>(u"removeGroup"_s)->click();
    designer.answer(u"Remove group"_s, u"Remove"_s);
    ASSERT_TRUE(eventually([&] { return group->currentIndex() < 0; })); // "Prepress" is still there
    auto *fullName = pane.findChild<QLineEdit *>(u"fullName"_s);
    // Storing another field now must leave Anna without a group, not put her into one that is
    // still in the list.
    fullName->setText(u"Anna B"_s);
    QTest::keyClick(fullName, Qt::Key_Return);
    EXPECT_EQ(anna(), "Anna B, no group");
}
