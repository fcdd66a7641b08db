// What the server adds to the work of outside programs. Prints what it measured; nothing fails by time.
//   configurator_speed convert [files]      small PostScript files through PDF Creator, beside a shell loop over its bridge
//   configurator_speed preflight [slots]    jobs of one second each, with that many concurrent external processes
#include "configurators/plugin_library.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/stand_ins.h"
#include "support/wait.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QSet>
#include <QThread>

#include <cstdio>

namespace {

void makeFiles(const QString &folder, const QString &suffix, const QByteArray &content, int count)
{
    for (int i = 0; i < count; ++i)
        writeFile(folder + QString("/slow %1.").arg(i) + suffix, content);
}

// The seconds from the server's start until all files of its folder "in" have passed the element.
double timeFlow(ServerProcess &server, const QString &type, const Fields &properties, int count)
{
    FlowMaker maker("1", "Speed");
    const ZECore::FlowObject element = maker.element(type, type);
    setFields(element, properties);
    maker.connect(maker.folder("In", server.root() + "/in"), element);
    maker.connect(element, maker.folder("Out", server.root() + "/out"), "TrafficLight");
    maker.save(server.dataFolder("flows"));
    server.reactivate("1");
    QElapsedTimer time;
    time.start();
    server.start();
    const auto haveAllPassed = [&] { return QDir(server.root() + "/out").entryList(QDir::Files).size() == count; };
    if (!waitFor(haveAllPassed, std::chrono::minutes(10)))
        qFatal("the jobs did not pass");
    return double(time.elapsed()) / 1000;
}

void convert(int count)
{
    const QByteArray page = "%!PS\n/Courier 20 selectfont 72 72 moveto (Hello) show showpage\n";
    const QString bridge = QCoreApplication::applicationDirPath() + "/bridges/ToPDF";
    ServerProcess server;
    makeFiles(server.root() + "/in", "ps", page, count);
    makeFiles(server.root() + "/loop", "ps", page, count);
    QElapsedTimer time;
    time.start();
    QProcess::execute("sh", {"-c", R"(for file in "$1"/*.ps; do "$0" -cDefault "$file"; done)", bridge, server.root() + "/loop"});
    const double loop = double(time.elapsed()) / 1000;
    loadPlugin("PDFCreator");
    const double flow = timeFlow(server, "PDFCreator", {{"Configuration", "Default"}}, count);
    std::printf(
        "%d files: shell loop %.1f s, through the flow %.1f s (%.2f times as long), of which the server computed %.1f s\n", count,
        loop, flow, flow / loop, server.processorSeconds());
    server.stop();
}

void preflight(int slotCount)
{
    const int count = 4 * slotCount;
    ServerProcess server(ServerProcess::Pace::Quick, {{"Processing/ConcurrentExternalProcesses", QString::number(slotCount)}});
    const StandIns standIns(server.root());
    standIns.installEngine(9);
    makeFiles(server.root() + "/in", "pdf", pdfWithWords({"Hello"}), count);
    declarePreflightElement();
    const double flow = timeFlow(server, preflightType, {{"PDFprofile", "Newspaper"}}, count);
    const QList<QByteArray> ids = contentOf(standIns.folderOf("Velmora Server") + "/helpers.txt").trimmed().split('\n');
    std::printf("%d jobs, %d slots, %d processors: %.1f s on %d helpers\n", count, slotCount, QThread::idealThreadCount(), flow,
                int(QSet<QByteArray>(ids.begin(), ids.end()).size()));
    server.stop();
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    if (arguments.value(1) == "preflight")
        preflight(arguments.value(2, "4").toInt());
    else
        convert(arguments.value(2, "200").toInt());
}
