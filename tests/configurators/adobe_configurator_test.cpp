#include "configurators/frame/adobe_configurator.h"

#include "corekit/element/element_run.h"
#include "platform/automation.h"

namespace {

// An application that answers every script with what its comment says, and keeps the script.
struct Application : platform::Dispatch
{
    static inline QString script, answer;
    QVariant invoke(const QString &, Access, const QVariantList &arguments) override
    {
        script = arguments.value(0).toString();
        return answer;
    }
};

struct Painter : IAdobeConfigurator
{
    QString getName() const override { return u"Painter"_s; }
    QString getShortName() const override { return getName(); }
    QString getSupportedExtensions() const override { return u"pdf,psd"_s; }
    QString getProcessName() const override { return u"painter"_s; }
    QString getRunScriptTemplate() const override
    {
        return u"Function Execute(script)\nSet app = CreateObject(\"Painter.Application\")\nExecute = app.DoJavaScript(script)\nEnd Function\n"_s;
    }
    JobResult runJobScript(JobRun &, JobScriptParts &parts) override
    {
        parts.prologue = "$infile = \""_L1 + processEscapeSequences(parts.jobPath) + "\";"_L1;
        parts.epilogue = u"done();"_s;
        return JobResult::Finalize;
    }
    void executionAfterRunScript() override { ++cleanedUp; }
    int cleanedUp = 0;
};

using AdobeConfigurator = ElementRun;

} // namespace

TEST_F(AdobeConfigurator, DeliversWhatTheScriptNames)
{
    platform::registerAutomation(u"Painter.Application"_s, [](auto) { return std::make_shared<Application>(); });
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    Painter painter;
    const struct
    {
        QString answer;
        JobResult result;
        Files files;
    } cases[] = {
        {u"Outfolder=\nOutfile_10=%1/b.psd\nOutfile_2=%1/a.psd\nError="_s,
         JobResult::Finalize,
         {{u"a.psd"_s, "a"}, {u"b.psd"_s, "b"}}},
        {u"Outfile_0=%1/a.psd\nError=No such font"_s, JobResult::Discard, {}},
        {u""_s, JobResult::Discard, {}},
    };
    for (const auto &[answer, result, files] : cases) {
        startRun();
        write(run->workFolder() + u"/a.psd"_s, "a");
        write(run->workFolder() + u"/b.psd"_s, "b");
        Application::answer = QString(answer).replace("%1"_L1, run->workFolder());
        EXPECT_EQ(painter.executeJob(*run), result);
        EXPECT_EQ(filesIn(u"Out"_s), files);
        EXPECT_TRUE(run->close(result));
        ASSERT_TRUE(QDir(root.filePath(u"Out"_s)).removeRecursively() && QDir(root.path()).mkpath(u"Out"_s));
    }
    EXPECT_EQ(painter.cleanedUp, 3);
    EXPECT_TRUE(Application::script.startsWith("$infile = \""_L1) && Application::script.endsWith("done();"_L1));
}

TEST(AdobeScripts, TextsCannotLeaveTheirQuotes)
{
    EXPECT_EQ(IAdobeConfigurator::processEscapeSequences(u"x\"; code; \"\\\n\u2028.ps"_s),
              u"x\\\"; code; \\\"\\\\\\u000a\\u2028.ps"_s);
}
