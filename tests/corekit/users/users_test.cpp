#include "corekit/users/user_db.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace ZECore;

TEST(Users, WhatTheDesignerGrantsTheServerAllows)
{
    QTemporaryDir dir;
    UserDBManager &server = UserDBManager::instance();
    ASSERT_TRUE(server.setDatabaseFiles(dir.path()));
    ClientUserDBManager designer;
    EXPECT_FALSE(designer.openDatabase(dir.filePath("missing.db")));
    ASSERT_TRUE(designer.openDatabase(server.getDatabaseFile()));

    auto agencies = designer.createGroup("Agencies"), printers = designer.createGroup("Printers");
    ASSERT_TRUE(agencies && printers);
    EXPECT_FALSE(designer.createGroup("Agencies"));
    auto anna = designer.createUser("anna", *printers), ben = designer.createUser("ben", *agencies);
    anna->setPassword("geheim");
    anna->role = UserRole::JobManager;
    anna->email = "a@x|b@x";
    ASSERT_TRUE(anna->submit());
    printers->setPermissionGroup(*agencies);
    printers->setPermissionPoint({"1", "5", QuillonPoint::SubmitPoint});
    printers->setAllCheckpoints(true);

    EXPECT_TRUE(server.checkUserPassword("anna", "geheim"));
    EXPECT_TRUE(server.checkUserPassword("anna", "geheim")) << "remembered";
    for (const auto &[user, password] :
         {std::pair{"anna", "Geheim"}, {"anna", ""}, {"ben", ""}, {"", ""}, {"x' OR 1=1 --", "geheim"}})
        EXPECT_FALSE(server.checkUserPassword(user, password)) << user;
    anna->setPassword("neu");
    ASSERT_TRUE(anna->submit());
    EXPECT_FALSE(server.checkUserPassword("anna", "geheim")) << "until it changes";

    EXPECT_EQ(server.selectUserSubmitPoints("anna", "1").ids, QStringList{"5"});
    EXPECT_TRUE(server.selectUserSubmitPoints("anna", "2").ids.isEmpty());
    EXPECT_TRUE(server.selectUserCheckpoints("anna", "2").all);
    EXPECT_EQ(server.selectUserJobUsers("anna").ids, (QStringList{"anna", "ben"}));
    EXPECT_EQ(server.selectUserJobUsers("ben").ids, QStringList{"ben"});
    EXPECT_EQ(server.getUserEmail("anna"), (QStringList{"a@x", "b@x"}));
    designer.removeGroup(*agencies);
    EXPECT_EQ(server.selectUserJobUsers("anna").ids, QStringList{"anna"});
    designer.closeDatabase();
    server.closeDatabase();
    EXPECT_FALSE(server.checkUserPassword("anna", "neu"));
}
