/*
 * Checks how texts are protected with the key file of an installation, and how programs share
 * named secrets. The tests change or remove files below NEVARO_ROOT/machine between the calls and
 * look at what can still be read. A text that was protected but cannot be read gives nullopt,
 * whereas one that was not protected comes back as it is.
 */
#include "platform/secrets.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include <future>

using namespace platform;

TEST(Secrets, AProtectedTextComesBackOnlyHere)
{
    // The mark "enc1:" stands at the end here; just a text that begins with it may be taken for a
    // protected one.
    const QString plain = "pässword enc1:";
    const QString stored = protectText(plain).value();
    EXPECT_TRUE(stored.startsWith("enc1:"));
    EXPECT_NE(stored, protectText(plain)); // never the same twice
    EXPECT_EQ(protectText(stored), stored);
    EXPECT_EQ(unprotectText(stored), plain);
    // The mark alone does not make a protected text: what follows it has to fit, or the text is
    // returned unchanged.
    for (const char *readable : {"", "plain", "enc1:", "enc1:of mine"})
        EXPECT_EQ(unprotectText(readable), readable);

    QString changed = stored;
    // Position 20 lies behind the five characters of the mark, so the change hits the protected
    // part.
    changed[20] = changed[20] == 'A' ? 'B' : 'A';
    EXPECT_EQ(unprotectText(changed), std::nullopt);
    const QString key = qEnvironmentVariable("NEVARO_ROOT") + "/machine/secret.key";
    QFile::remove(key);
    EXPECT_EQ(unprotectText(stored), std::nullopt);
    writeFile(key, "cut off");
    EXPECT_EQ(unprotectText(stored), std::nullopt);
    EXPECT_EQ(contentOf(key), "cut off") << "somebody may be putting it back from a backup";
    // Protecting, unlike reading, gets past the damaged key, and the new text can be read again.
    EXPECT_EQ(unprotectText(protectText(plain).value()), plain);
}

TEST(Secrets, WithoutAKeyNothingIsProtected)
{
    const QString key = qEnvironmentVariable("NEVARO_ROOT") + "/machine/secret.key";
    QFile::remove(key);
    QDir().mkpath(key); // nothing can be read from or written to a folder, not even by root
    EXPECT_EQ(protectText("password"), std::nullopt);
    // An empty text needs no key.
    EXPECT_EQ(protectText(""), "");
    QDir().rmdir(key);
}

TEST(Secrets, EveryProgramGetsTheSameInstallationSecret)
{
    std::vector<std::future<QString>> asked;
    // Eight threads and this one ask at about the same time, and all must agree on one secret even
    // if none was stored before.
    for (int i = 0; i < 8; ++i)
        asked.push_back(std::async(std::launch::async, [] { return installationSecret("designer-login"); }));
    const QString secret = installationSecret("designer-login");
    EXPECT_EQ(secret.size(), 64);
    for (auto &answer : asked)
        EXPECT_EQ(answer.get(), secret);
    EXPECT_NE(installationSecret("another"), secret);
}

TEST(Secrets, WhatEarlierVersionsToldToStrangersIsVoid)
{
    const QString file = qEnvironmentVariable("NEVARO_ROOT") + "/machine/secrets/designer-login";
    // A stored value of this form, 43 letters, is replaced by a new secret of 64 characters, also
    // on disk. Other content, such as the sentence below, is kept.
    writeFile(file, QByteArray(43, 'a'));
    const QString secret = installationSecret("designer-login");
    EXPECT_EQ(secret.size(), 64);
    EXPECT_EQ(contentOf(file), secret.toLatin1());
    writeFile(file, "chosen by an administrator");
    EXPECT_EQ(installationSecret("designer-login"), "chosen by an administrator");
}
