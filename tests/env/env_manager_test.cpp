/*
 * Checks what EnvManager reports for names, texts, help entries and ports when it is given a
 * customization file. The fixture makes the folder, customizedBy() writes an XML text to a file
 * and initializes the manager from it, and the tests then ask both the returned object and the
 * static functions, which answer from the same shared instance. Static names still answer after
 * finalize(), with the built-in values, although instance() is null by then. TearDown() drops the
 * manager first and then removes what the test wrote.
 */
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>

using namespace ZECore;

// The folder "Customization" beside the test program, for the time of a test.
class EnvManagerTest : public testing::Test
{
protected:
    void SetUp() override { QDir().mkpath(m_folder); }
    void TearDown() override
    {
        // The manager lives outside the fixture object, so it does not go away with the test and
        // has to be dropped here.
        EnvManager::finalize();
        QFile::remove(m_file);
        // rmdir() takes only an empty folder, so the file has to go first. If something else is in
        // the folder, it stays.
        QDir().rmdir(m_folder);
    }

    // Opening for writing empties the file, so a test may call this repeatedly, each time with a
    // whole new text. Only the bare file name is handed over; finding the folder beside the
    // program is left to the manager. The reference must not be used after finalize().
    EnvManager &customizedBy(const QByteArray &content)
    {
        QFile file(m_file);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        file.close();
        return *EnvManager::initialize(QFileInfo(m_file).fileName());
    }

    // Has to stay above m_file, whose initializer reads it: members are set up in the order of
    // declaration.
    const QString m_folder = QFileInfo(platform::applicationFilePath()).path() + "/Customization";
    // The process number keeps test programs that run at the same time from overwriting each
    // other's file.
    const QString m_file = m_folder + QString("/test-%1.xml").arg(QCoreApplication::applicationPid());
};

TEST_F(EnvManagerTest, NamesWithoutCustomization)
{
    // An empty file, a root element in the wrong case and a text that breaks off inside an
    // element: each must count as no customization.
    for (const char *content :
         {"", "<customization><AboutLinkText>a</AboutLinkText></customization>", "<Customization><PortNumber>"}) {
        const EnvManager &env = customizedBy(content);
        EXPECT_FALSE(env.isCustomizedTidewell()) << content;
        EXPECT_FALSE(EnvManager::isCustomizedProductName());
        EXPECT_EQ(EnvManager::displayName(), "Nevaro");
        EXPECT_EQ(EnvManager::storageCompany(), "Corvane");
        EXPECT_EQ(EnvManager::designerId().program, "Nevaro Designer");
        EXPECT_EQ(EnvManager::serverId().program, "Nevaro Server");
        EXPECT_EQ(env.getDesignerName(ProductName::Internal), "NEVARO Designer");
        EXPECT_EQ(EnvManager::getServiceName(), "Corvane Nevaro Service");
        // 0 stands for no port given, here also where the file breaks off right after PortNumber
        // opens.
        EXPECT_EQ(env.getCustomPortNumber(), 0u);
    }
    EnvManager::finalize();
    EXPECT_EQ(EnvManager::instance(), nullptr);
    EXPECT_EQ(EnvManager::displayServerName(), "Nevaro Server");
}

TEST_F(EnvManagerTest, ACustomizedEditionHasItsOwnNamesTextsAndHelp)
{
    // The CompanyName directly below the root must lose to the one in ProductIdentity. Both
    // ToolsToSkip lists count, while of two AboutLinkText elements the last one wins.
    const EnvManager &env = customizedBy(R"(<?xml version="1.0"?>
<Customization>
  <CompanyName>Misplaced</CompanyName>
  <ProductIdentity><CompanyName>Acme</CompanyName><ProductName>Acme Flow</ProductName></ProductIdentity>
  <ToolsToSkip><ToolName>Compress</ToolName><Other/></ToolsToSkip>
  <ToolsToSkip><ToolName>FTPSend</ToolName></ToolsToSkip>
  <AboutLinkText>first</AboutLinkText><AboutLinkText> a <b>b</b></AboutLinkText>
  <HelpKB Name="Knowledge" Hidden="yes">https://example.com</HelpKB>
  <HelpReadMe Hidden="Yes">Customization/readme.txt</HelpReadMe>
  <SplashFile>customization/splash.png</SplashFile>
</Customization>)");
    EXPECT_TRUE(env.isCustomizedTidewell());
    EXPECT_EQ(EnvManager::storageCompany(), "Acme");
    EXPECT_EQ(EnvManager::designerId().program, "Acme Flow");
    // A customized server is called "Service", where the built-in name ends in "Server".
    EXPECT_EQ(EnvManager::serverId().program, "Acme Flow Service");
    EXPECT_EQ(EnvManager::getServiceName(), "Acme Acme Flow Service");
    EXPECT_TRUE(env.isLabeledToSkip("Compress") && env.isLabeledToSkip("FTPSend"));
    EXPECT_FALSE(env.isLabeledToSkip("compress"));
    // The leading space is kept and the text of the nested element is joined on: " a " and "b"
    // give " a b".
    EXPECT_EQ(env.getCustomLinkText(), " a b");
    EXPECT_EQ(env.getKnowledgeBaseUrl().caption, "Knowledge");
    // Only the exact spelling "Yes" hides an entry; "yes" does not.
    EXPECT_FALSE(env.getKnowledgeBaseUrl().hidden);
    EXPECT_TRUE(env.getReadMeFile().hidden);
    // A target inside the customization folder comes back as a full path beside the program.
    EXPECT_EQ(env.getReadMeFile().target, m_folder + "/readme.txt");
    EXPECT_EQ(env.getCustomSplash(), "customization/splash.png");
    // The test writes no splash picture, and the default that was passed in comes back.
    EXPECT_EQ(EnvManager::appCustomSplash(":/splash.png"), ":/splash.png");
}

TEST_F(EnvManagerTest, PortsComeFromTheDesignerThenTheCustomizationThenUs)
{
    customizedBy("<Customization><PortNumber>52000</PortNumber><ClientPortNumber>8080</ClientPortNumber></Customization>");
    EXPECT_EQ(EnvManager::port(XMLValues::UP_IC_PICTORAPORT), 52000);
    // ClientPortNumber has no effect on this key: the built-in 51004 comes back and not 8080.
    EXPECT_EQ(EnvManager::port(XMLValues::UP_IC_QUILLONPORT), 51004);
    // The settings are those of the designer's identity while the file is loaded, and their 9000
    // must win over the file's 52000.
    platform::openSettings(platform::SettingsScope::Machine, EnvManager::designerId())
        ->setValue(XMLValues::UP_IC_PICTORAPORT, 9000);
    EXPECT_EQ(EnvManager::port(XMLValues::UP_IC_PICTORAPORT), 9000);
    EXPECT_EQ(EnvManager::port("Other/Key"), 0);
}
