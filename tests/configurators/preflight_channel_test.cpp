/*
 * Checks the talk with a preflight helper, from the process up to the lines that it is sent. A
 * shell script plays the helper and runs each command that it gets, so a test can make it answer,
 * hang or die at will. The replies and the settings lines are also checked by themselves, without
 * a process.
 */
#include "configurators/velmora_server/helper_channel.h"
#include "configurators/velmora_server/parameter_lines.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <thread>

using namespace configurators;

namespace {

class Channel : public testing::Test
{
protected:
    // The helper makes its folder, tells its id, and then runs each command as a line of shell.
    void start()
    {
        const QString program = m_folder.filePath("helper");
        // "Startup=Done" comes last because it completes the reply to the start, and the id and
        // the folder before it become values of that reply. The commands run in the helper's own
        // shell, so "exit" ends the helper itself.
        writeFile(program, "#!/bin/sh\nmkdir \"$TMPDIR/files\"\necho pid=$$\necho folder=$TMPDIR\necho Startup=Done\n"
                           "while read -r c; do eval \"$c\"; done\n");
        QFile::setPermissions(program, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        const HelperReply reply = m_channel.start(program, {});
        ASSERT_TRUE(reply.isSuccess);
        m_helper = SystemProcess::of(reply.valuesOf("pid").value(0).toLongLong());
        m_helperFolder = reply.valuesOf("folder").value(0);
    }

    // The channel has to clear away both the process and its folder, however the helper ended.
    bool isGone() const { return !SystemProcess::isAlive(m_helper) && !QFileInfo::exists(m_helperFolder); }

    QTemporaryDir m_folder;
    HelperChannel m_channel;
    ProcessRef m_helper;
    QString m_helperFolder;
};

} // namespace

TEST(HelperReply, OnlyDoneIsSuccess)
{
    // Only the first colon behind the number separates, so "C:/a: b" stays whole. An error with
    // the number 0 is still no success, and a line without a number or text is reported in full.
    const std::tuple<QString, int, QString> cases[] = {{"Go=Unknown", -1, "Unknown process command: Go"},
                                                       {"Go=Error:2004:C:/a: b", 2004, "C:/a: b"},
                                                       {"Go=Error:0:odd", 0, "odd"},
                                                       {"Go=Error:abc:text", -3, "Wrong result statement: Go=Error:abc:text"},
                                                       {"Go=Error:5", -3, "Wrong result statement: Go=Error:5"}};
    for (const auto &[line, status, message] : cases) {
        const HelperReply reply = HelperReply::parse("Go", line);
        EXPECT_EQ(std::tuple(reply.isSuccess, reply.status, reply.message), std::tuple(false, status, message));
    }
}

TEST_F(Channel, SeesEveryWayInWhichAHelperEnds)
{
    EXPECT_EQ(m_channel.execute("Process", {}).status, HelperReply::Aborted);
    EXPECT_EQ(m_channel.start("/missing", {}).message, "Failed to start helper process: /missing");

    start();
    // The sleeping child outlives the shell and keeps its output open, so waiting for the end of
    // the output would take ten minutes.
    EXPECT_EQ(m_channel.execute("sleep 600 & kill -KILL $$", {}).status, HelperReply::Crashed);
    EXPECT_TRUE(isGone());

    start();
    EXPECT_EQ(m_channel.execute("exit", {}).message, "Aborted command: exit");
    EXPECT_TRUE(isGone());

    start();
    // No command is running here, so the channel has to notice the end by itself.
    SystemProcess::kill(m_helper);
    EXPECT_TRUE(waitFor([&] { return !m_channel.isStarted(); }));
    EXPECT_TRUE(isGone());

    start();
    const std::stop_source stop;
    const std::jthread stopper([&] {
        // The file shows that the command has begun. A stop before that would not test a hanging
        // helper.
        EXPECT_TRUE(waitFor([&] { return QFile::exists(m_folder.filePath("hangs")); }));
        stop.request_stop();
    });
    EXPECT_EQ(m_channel.execute("touch '" + m_folder.filePath("hangs") + "'; sleep 600", stop.get_token()).status,
              HelperReply::Aborted);
    EXPECT_TRUE(isGone());
}

// Its folder has a name that others could foresee.
TEST_F(Channel, AHelperWorksWhereNobodyElseCanTakeNames)
{
    start();
    EXPECT_EQ(QFile::permissions(m_helperFolder) & (QFile::ReadGroup | QFile::WriteGroup | QFile::WriteOther),
              QFile::Permissions());
    EXPECT_TRUE(QFileInfo(m_helperFolder).isDir() && QDir::temp() != QDir(m_helperFolder));
}

TEST_F(Channel, KnowsTheAnswerToASingleParameterByItsKey)
{
    start();
    // The shell takes the first part as an assignment and then prints the answer. Its key is what
    // stands before the "=" in the command, not the whole command.
    EXPECT_TRUE(m_channel.execute("Units=Picas; echo Units=Done", {}).isSuccess);
}

TEST(ParameterLines, FollowTheProperties)
{
    const QMap<QString, QString> properties{{"ReportLanguage", "German"},      {"VarnetPDF", "Start varnet"},
                                            {"UserName", "not wanted"},        {"LABSource", "Lab"},
                                            {"LABTarget", "not wanted"},       {"OutIntOverridesSource", "Yes"},
                                            {"TargetNotAsSourceOther", "Yes"}, {"RGBTargetOther", "/bin/sh"},
                                            {"CMMEngineOther", "Adobe CMM"},   {"ExtraFontFolder", "None"},
                                            {"Optimization", "For web"},       {"PDFprofile", "None"}};
    // Properties that say "not wanted" must leave no trace, as another property decides against
    // them. So the Lab target follows the source. A path becomes "Path:" and a plain name "Name:",
    // "None" becomes empty, and the actions are counted and freed of their XML escapes.
    const QStringList lines = settingsLines([&](const QString &tag) { return properties.value(tag); },
                                            actionListsIn("<List><Value>Black &amp; white</Value><Value>b</Value></List>"));
    EXPECT_EQ(lines.join(' '),
              "Language=German Varnet=Start RemoveHistory=True UserName= CompanyName= EmailAddress= ColorManaged=False "
              "IccGraySource= IccGrayTarget= IccRGBSource= IccRGBTarget= IccCMYKSource= IccCMYKTarget= IccLabSource=Name:Lab "
              "IccLabTarget=Name:Lab OutIntOverridesSource=True OutIntOverridesTarget=True CmmEngine=System "
              "RenderingIntent=ObjectDefined OtherColorMgmt=Same IccGraySource2= IccGrayTarget2= IccRGBSource2= "
              "IccRGBTarget2=Path:/bin/sh IccCMYKSource2= IccCMYKTarget2= IccLabSource2= IccLabTarget2= "
              "OutIntOverridesSource2=False OutIntOverridesTarget2=False CmmEngine2=Adobe RenderingIntent2=ObjectDefined "
              "Optimization=Web Profile= ActionCount=2 Action1=Name:Black & white Action2=Name:b");
}
