/*
 * Lets a designer connection and the server work on one user database, and checks that what the
 * one stores decides what the other allows. The server is set up first because it supplies the
 * path of the file. It is a singleton shared by the tests, so those that open its database also
 * close it. A user object holds its changes until submit() writes them.
 */
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"

#include "support/wait.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <atomic>
#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

TEST(Users, WhatTheDesignerGrantsTheServerAllows)
{
    QTemporaryDir dir;
    UserDBManager &server = UserDBManager::instance();
    ASSERT_TRUE(server.setDatabaseFiles(dir.path()));
    ClientUserDBManager designer;
    EXPECT_FALSE(designer.openDatabase(dir.filePath("missing.db")));
    ASSERT_TRUE(designer.openDatabase(server.getDatabaseFile()));

    auto agencies = designer.createGroup("Agencies");
    auto printers = designer.createGroup("Printers");
    ASSERT_TRUE(agencies && printers);
    EXPECT_FALSE(designer.createGroup("Agencies"));
    auto anna = designer.createUser("anna", *printers);
    auto ben = designer.createUser("ben", *agencies);
    anna->setPassword("geheim");
    anna->role = UserRole::JobManager;
    anna->email = "a@x|b@x";
    ASSERT_TRUE(anna->submit());
    // Anna is in Printers and ben in Agencies, so this lets anna see ben's jobs but not the
    // reverse. Grants to a group take effect without a submit().
    printers->setPermissionGroup(*agencies);
    printers->setPermissionPoint({"1", "5", QuillonPoint::SubmitPoint});
    printers->setAllCheckpoints(true);

    EXPECT_TRUE(server.checkUserPassword("anna", "geheim"));
    EXPECT_TRUE(server.checkUserPassword("anna", "geheim")) << "remembered";
    // Ben was created without a password, and an empty one must not let him in. The quote in the
    // last name has to be treated as plain text.
    for (const auto &[user, password] :
         {std::pair{"anna", "Geheim"}, {"anna", ""}, {"ben", ""}, {"", ""}, {"x' OR 1=1 --", "geheim"}})
        EXPECT_FALSE(server.checkUserPassword(user, password)) << user;
    anna->setPassword("neu");
    ASSERT_TRUE(anna->submit());
    EXPECT_FALSE(server.checkUserPassword("anna", "geheim")) << "until it changes";

    EXPECT_EQ(server.selectUserSubmitPoints("anna", "1").ids, QStringList{"5"});
    EXPECT_TRUE(server.selectUserSubmitPoints("anna", "2").ids.isEmpty());
    // The grant for all checkpoints counts for "2" as well, whereas submit point "5" was granted
    // for "1" only.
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

TEST(Users, TwoDesignersKeepEachOthersChanges)
{
    const QTemporaryDir dir;
    UserDBManager &server = UserDBManager::instance();
    ClientUserDBManager designer;
    ASSERT_TRUE(server.setDatabaseFiles(dir.path()) && designer.openDatabase(server.getDatabaseFile()));
    QuillonUser anna = designer.createUser("anna", designer.createGroup("Agencies").value()).value();
    // This copy is read before the password is set, so it is out of date when it is submitted;
    // only its own change may reach the database.
    QuillonUser elsewhere = designer.getUsers()->first();
    anna.setPassword("geheim");
    ASSERT_TRUE(anna.submit());
    elsewhere.fullName = "Anna Berg";
    ASSERT_TRUE(elsewhere.submit());
    EXPECT_TRUE(server.checkUserPassword("anna", "geheim"));
    EXPECT_EQ(server.getUserFullName("anna"), "Anna Berg");
    designer.removeUser(anna);
    elsewhere.email = "anna@example.com";
    // The user is gone, so submitting an old copy fails instead of bringing the user back.
    EXPECT_FALSE(elsewhere.submit());
    server.closeDatabase();
}

TEST(Users, PasswordsThatWereStoredEarlierStayGood)
{
    // A fixed string notices a change in how stored hashes are read, which a hash made in the same
    // run would not.
    const QString hash = "pbkdf2$sha256$100000$AAECAwQFBgcICQoLDA0ODw==$nBr2FSqwZ4Isht7GtfyrzSYod/Vs1hc5n+cyDRF7gCo=";
    EXPECT_TRUE(PasswordHash::matches(hash, "geheim"));
    EXPECT_FALSE(PasswordHash::matches(hash, "Geheim"));
}

TEST(Users, AFloodOfWrongPasswordsKeepsNobodyOut)
{
    const QTemporaryDir dir;
    UserDBManager &server = UserDBManager::instance();
    ClientUserDBManager designer;
    ASSERT_TRUE(server.setDatabaseFiles(dir.path()) && designer.openDatabase(server.getDatabaseFile()));
    QuillonUser anna = designer.createUser("anna", designer.createGroup("Agencies").value()).value();
    anna.setPassword("geheim");
    ASSERT_TRUE(anna.submit());

    constexpr int strangers = 60;
    for (const bool haveOneAddress : {true, false}) {
        std::atomic<int> refused = 0;
        std::vector<std::jthread> threads;
        for (int i = 0; i < strangers; ++i) {
            threads.emplace_back([&, address = u"10.0.1.%1"_s.arg(haveOneAddress ? 0 : i)](std::stop_token stop) {
                while (!stop.stop_requested())
                    refused += !server.checkUserPassword("anna", "?", address, stop);
            });
        }
        ASSERT_TRUE(waitFor([&] { return refused > strangers; }));
        // The address is new in each round, so the second login gains nothing from the first.
        const QString home = haveOneAddress ? "10.0.0.7" : "10.0.0.8";
        const int before = refused;
        EXPECT_TRUE(server.checkUserPassword("anna", "geheim", home));
        // The wait is measured in refusals, not seconds: fewer than 30 may pass while the right
        // password is checked.
        EXPECT_LT(refused - before, strangers / 2);

        std::stop_source gaveUp;
        gaveUp.request_stop();
        // Stopping is already requested here, yet the login that has just succeeded from this
        // address still goes through.
        EXPECT_TRUE(server.checkUserPassword("anna", "geheim", home, gaveUp.get_token()));
        for (std::jthread &thread : threads)
            thread.request_stop();
    }
    server.closeDatabase();
}
