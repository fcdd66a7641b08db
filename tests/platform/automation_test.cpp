/*
 * Runs the automation layer against a small Python bridge that the tests write to disk themselves.
 * The bridge reads one JSON request per line from its standard input and prints lines in return,
 * which invoke() hands on as a value, an object, an event or an error. Tests that use it call
 * installDesk() first, because its records lead from a program ID to the bridge. The last test
 * writes no records and turns PostScript into PDF instead.
 */
#include "platform/automation.h"

#include "platform/installed_programs.h"
#include "platform/process.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QThread>

#include <thread>

using namespace platform;

namespace {

// An application with one document, which has a name; it can also hang and crash.
constexpr char desk[] = R"(#!/usr/bin/python3
import json, sys, subprocess
name = sys.argv[1]
def tell(**line): print(json.dumps(line), flush=True)
for line in sys.stdin:
    ask = json.loads(line)
    if "set" in ask: name = ask["args"][0]; tell(result=None)
    elif ask["call"] == "Documents": tell(object=1)
    elif ask["call"] == "Name": tell(result=name)
    elif ask["call"] == "Same": tell(result=[ask["args"][0], ask["on"]])
    elif ask["call"] == "Work": tell(event="OnPercentDone", args=[40]); tell(result=True)
    elif ask["call"] == "Hang": subprocess.run([sys.argv[0], "child"])
    elif ask["call"] == "Crash": sys.exit("out of paper")
    else: tell(error="no such member")
)";

// A failed ASSERT leaves only this function, not the test that called it. Both files are closed on
// return; Linux runs no script that is still open for writing.
void installDesk()
{
    const QString folder = qEnvironmentVariable("NEVARO_ROOT") + "/machine";
    QDir().mkpath(folder);
    QFile bridge(folder + "/desk");
    QFile records(folder + "/installed-programs.ini");
    ASSERT_TRUE(bridge.open(QIODevice::WriteOnly) && records.open(QIODevice::WriteOnly));
    bridge.write(desk);
    bridge.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    // The two versions of Desk are told apart by the suffix. The Gone entries must be dropped for
    // different reasons: the first has a path that does not exist, the second has a good path but
    // needs something that is missing.
    records.write("[Desk]\nVersion=8\nPath=/bin/sh\nProgIDs=Desk.Application, Desk.Old\nBridge=desk\n"
                  "[Desk#2]\nVersion=9\nPath=/bin/cat\nFileTypes=Corvane.desk\n"
                  "[Gone]\nPath=/none/such\nProgIDs=Gone.Application\n"
                  "[Gone#2]\nPath=/bin/sh\nNeeds=/none/such\nProgIDs=Gone.Application\n");
}

QString failureOf(const DispatchPtr &object, const QString &member)
{
    try {
        object->invoke(member, Dispatch::Call, {});
    } catch (const AutomationError &error) {
        return error.description;
    }
    return {};
}

} // namespace

TEST(InstalledPrograms, NewestFirstWithoutThoseThatAreGone)
{
    installDesk();
    const auto desks = installedPrograms("desk");
    ASSERT_EQ(desks.size(), 2);
    EXPECT_EQ(desks[0].path, "/bin/cat");
    EXPECT_EQ(desks[1].progIds, QStringList({"Desk.Application", "Desk.Old"}));
    EXPECT_EQ(programForFileType("corvane.desk")->version, 9);
    EXPECT_FALSE(programForProgId("Gone.Application"));
    EXPECT_EQ(findProgram("Desk"), "/bin/cat");
    EXPECT_TRUE(findProgram("sh").endsWith("/sh"));
    EXPECT_EQ(findProgram("none such"), "");
}

TEST(Automation, AnApplicationAnswersThroughItsBridge)
{
    installDesk();
    QVariantList done;
    const DispatchPtr desk =
        createObject("desk.application", {}, [&](const QString &, const QVariantList &arguments) { done = arguments; });
    ASSERT_TRUE(desk);
    const auto document = desk->invoke("Documents", Dispatch::Call, {}).value<DispatchPtr>();
    ASSERT_TRUE(document);
    // The script takes its first argument as the name, so the program ID must arrive as the caller
    // spelled it, not as the record does.
    EXPECT_EQ(document->invoke("Name", Dispatch::Call, {}), "desk.application");
    // The script reads line by line, so a raw break in the text would cut the request in two. It
    // has to travel escaped.
    document->invoke("Name", Dispatch::Set, {"line\nbreak"});
    EXPECT_EQ(document->invoke("Name", Dispatch::Call, {}), "line\nbreak");
    EXPECT_TRUE(desk->invoke("Work", Dispatch::Call, {}).toBool());
    // The script prints the event before the result, so the event must have been delivered by the
    // time invoke() returns.
    EXPECT_EQ(done, QVariantList{40});
    const QVariantList same = desk->invoke("Same", Dispatch::Call, {QVariant::fromValue(document)}).toList();
    EXPECT_EQ(same[0].value<DispatchPtr>()->invoke("Name", Dispatch::Call, {}), "line\nbreak");

    EXPECT_EQ(failureOf(desk, "Other"), "no such member");
    // Has to be the last call on desk, as the script exits here. Python prints the text to
    // standard error, and the description must contain it.
    EXPECT_EQ(failureOf(desk, "Crash"), "The application has ended. out of paper");
    EXPECT_FALSE(createObject("None.Such"));
}

TEST(Automation, AStopRequestEndsTheApplicationAndWhatItStarted)
{
    installDesk();
    std::stop_source source;
    const DispatchPtr desk = createObject("Desk.Application", source.get_token());
    const auto running = [] { return SystemProcess::find("desk", qEnvironmentVariable("NEVARO_ROOT")); };
    const std::jthread stopper([&] {
        // Hang makes the script start itself again and wait for that child. Stopping before both
        // run would not show that the child ends too.
        EXPECT_TRUE(waitFor([&] { return running().size() >= 2; }));
        source.request_stop();
    });
    EXPECT_EQ(failureOf(desk, "Hang"), "Stopped");
    EXPECT_TRUE(running().isEmpty());
}

TEST(Automation, PostScriptBecomesPdfThroughTheDistillerThatWeBringAlong)
{
    QTemporaryDir dir;
    QFile page(dir.filePath("100%.ps"));
    QFile broken(dir.filePath("broken.ps"));
    ASSERT_TRUE(page.open(QIODevice::WriteOnly) && broken.open(QIODevice::WriteOnly));
    page.write("%!PS\n0 0 50 50 rectfill showpage\n");
    // One page is shown before the unknown word fails, and still no PDF may remain.
    broken.write("%!PS\nshowpage nonsense\n");
    page.close();
    broken.close();

    QStringList events;
    QStringList log;
    const DispatchPtr distiller =
        createObject("PdfDistiller.PdfDistiller", {}, [&](const QString &event, const QVariantList &text) {
            event == "OnLogMessage" ? log.append(text.value(0).toString()) : events.append(event);
        });
    ASSERT_TRUE(distiller);
    for (const QFile *file : {&page, &broken})
        distiller->invoke("FileToPDF2", Dispatch::Call, {file->fileName(), file->fileName() + ".pdf", "Standard", 1});
    EXPECT_EQ(events, QStringList({"OnJobStart", "OnJobDone", "OnJobStart", "OnJobFail"}));
    EXPECT_TRUE(log.join("").contains("Error:"));
    EXPECT_GT(QFile(page.fileName() + ".pdf").size(), 500);
    EXPECT_FALSE(QFile::exists(broken.fileName() + ".pdf"));
}
