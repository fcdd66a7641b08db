// How fast jobs pass, what an idle server costs, and how long a start takes. Prints what it measured; nothing fails by time.
//   flow_speed pass [files]    files of 10 KB through In -> Out, beside a plain loop that does the least possible
//   flow_speed across [files]  the same into the folder that NEVARO_OTHER_VOLUME names
//   flow_speed held [jobs]     processor time of a start with that many jobs behind one held connection
//   flow_speed bin [jobs]      processor time of that many jobs into a recycle bin that keeps them, and into a folder
//   flow_speed idle [flows]    processor time of active flows in which nothing happens
//   flow_speed start [jobs]    a start with that many jobs on their way
//   flow_speed turns [jobs]    how long another flow's single jobs take beside that many, and the pauses among these
// TMPDIR chooses the volume on which it all happens.
#include "corekit/files/job_name.h"
#include "corekit/tickets/ijt.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QThread>

#include <cstdio>
#include <filesystem>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace {

void write(const QString &path, const QByteArray &content)
{
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size())
        qFatal("can't write %s", qPrintable(path));
}

void makeFiles(const QString &folder, int count)
{
    QDir().mkpath(folder);
    const QByteArray content(10'240, 'x');
    for (int i = 0; i < count; ++i)
        write(folder + u"/job %1.txt"_s.arg(i), content);
}

// Cheap, because it shares the machine with what it measures.
int countFiles(const QString &folder)
{
    const auto isVisible = [](const std::filesystem::directory_entry &entry) {
        return entry.path().filename().c_str()[0] != '.';
    };
    return int(std::ranges::count_if(std::filesystem::directory_iterator(folder.toStdString()), isVisible));
}

// Each file: a rename, and two small files written under a temporary name and renamed.
double plainLoop(const QString &root, int count)
{
    makeFiles(root + "/plain in", count);
    QDir(root).mkpath("plain out");
    QDir(root).mkpath("plain notes");
    const QByteArray note(700, 'n');
    QElapsedTimer time;
    time.start();
    for (const QString &name : QDir(root + "/plain in").entryList(QDir::Files)) {
        for (int i = 0; i < 2; ++i) {
            const QString path = root + "/plain notes/" + name;
            write(path + ".new", note);
            ::rename(QFile::encodeName(path + ".new"), QFile::encodeName(path));
        }
        ::rename(QFile::encodeName(root + "/plain in/" + name), QFile::encodeName(root + "/plain out/" + name));
    }
    return double(time.elapsed()) / 1000;
}

// The seconds from the server's start until all files have arrived.
double timeFlow(ServerProcess &server, const QString &out, int count)
{
    FlowMaker maker("1", "Speed");
    const QString in = server.root() + "/in";
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    maker.save(server.dataFolder("flows"));
    server.reactivate("1");
    makeFiles(in, count);
    ::sync();
    QThread::sleep(2); // The files come to rest.
    QElapsedTimer time;
    time.start();
    server.start();
    while (countFiles(out) < count && time.elapsed() < 600'000)
        QThread::msleep(std::max(10, count / 250));
    return double(time.elapsed()) / 1000;
}

void pass(int count)
{
    ServerProcess server;
    const double least = plainLoop(server.root(), count);
    const double taken = timeFlow(server, server.root() + "/out", count);
    std::printf(
        "%d files: plain loop %.2f s, through the flow %.2f s (%.0f files/s, %.0f %% of the plain loop's speed, %.0f us of "
        "processor each)\n",
        count, least, taken, count / taken, 100 * least / taken, server.processorSeconds() * 1e6 / count);
    server.stop();
}

void across(int count)
{
    const QTemporaryDir out(qEnvironmentVariable("NEVARO_OTHER_VOLUME", "/dev/shm") + "/out");
    ServerProcess server;
    const double taken = timeFlow(server, out.path(), count);
    std::printf("%d files across volumes: %.2f s (%.0f files/s)\n", count, taken, count / taken);
    server.stop();
}

void waitUntilIdle(const ServerProcess &server)
{
    for (double before = -1; server.processorSeconds() > before + 0.05; QThread::sleep(2))
        before = server.processorSeconds();
}

double processorSecondsInto(const QString &type, int jobs)
{
    ServerProcess server;
    FlowMaker maker("1", "Speed");
    const QString in = server.root() + "/in";
    const QString out = server.root() + "/out";
    maker.connect(maker.folder("In", in), maker.element(type, "Out", out));
    maker.save(server.dataFolder("flows"));
    server.reactivate("1");
    makeFiles(in, jobs);
    server.start();
    while (countFiles(out) < jobs && server.isRunning())
        QThread::sleep(1);
    return server.processorSeconds();
}

void bin(int jobs)
{
    const double intoBin = processorSecondsInto("RecycleBin", jobs);
    std::printf("%d jobs: %.1f s of processor into a recycle bin, %.1f s into a folder\n", jobs, intoBin,
                processorSecondsInto("Folder", jobs));
}

void held(int jobs)
{
    ServerProcess server(ServerProcess::Pace::AsInstalled);
    FlowMaker maker("1", "Held");
    const QString in = server.root() + "/in";
    maker.connect(maker.folder("In", in), maker.folder("Out", server.root() + "/out")).createField("Hold").setValue("Yes");
    maker.save(server.dataFolder("flows"));
    server.reactivate("1");
    makeFiles(in, jobs);
    QThread::sleep(6); // The files come to rest.
    for (const char *what : {"taking in", "a start with"}) {
        server.start();
        waitUntilIdle(server);
        std::printf("%s %d held jobs: %.2f s of processor\n", what, jobs, server.processorSeconds());
        server.stop();
    }
}

void idle(int flows)
{
    ServerProcess server(ServerProcess::Pace::AsInstalled);
    QStringList ids;
    for (int i = 1; i <= flows; ++i) {
        const QString id = QString::number(i);
        const QString root = server.root() + "/flows/" + id;
        FlowMaker maker(id, "Flow " + id);
        auto previous = maker.folder("In", root + "/0");
        for (int folder = 1; folder <= 4; ++folder) {
            const auto next = maker.folder("F" + QString::number(folder), root + '/' + QString::number(folder));
            maker.connect(previous, next);
            previous = next;
        }
        maker.save(server.dataFolder("flows"));
        ids << id;
    }
    server.reactivate(ids.join(';'));
    server.start();
    QThread::sleep(30); // until all are active and their folders listed
    const double before = server.processorSeconds();
    QThread::sleep(60);
    std::printf("%d flows, %d watched folders, nothing happens: %.2f %% of a core\n", flows, flows * 4,
                100 * (server.processorSeconds() - before) / 60);
    server.stop();
}

void start(int jobs)
{
    ServerProcess server;
    QStringList ids;
    for (int i = 1; i <= 500; ++i) {
        const QString id = QString::number(i);
        const QString root = server.root() + "/flows/" + id;
        FlowMaker maker(id, "Flow " + id);
        const auto in = maker.folder("In", root + "/in");
        const auto out = maker.folder("Out", root + "/out");
        maker.connect(in, out).createField("Hold").setValue("Yes");
        maker.save(server.dataFolder("flows"));
        ids << id;
    }
    for (int i = 0; i < jobs; ++i) {
        const QString id = QString::number(i % 500 + 1);
        const QString prefix = ZECore::JobName::prefixFor(quint32(i + 1));
        const QString path = server.root() + "/flows/" + id + "/in/" + ZECore::JobName::make(prefix, "a.txt");
        write(path, "x");
        QString ticket =
            QStringLiteral(
                "<IJT Id=\"%1\" FamilyID=\"%1\" IJTState=\"2\" FlowId=\"%2\" FlowName=\"Flow %2\" ActiveFileName=\"%3\" "
                "CopiedForConnection=\"3\" Priority=\"0\" ArrivalStamp=\"%4\"><Action Id=\"2\" Type=\"Folder\" "
                "Sourceobject=\"1\" ObjectId=\"2\" SourceFileName=\"%3\" Hold=\"Yes\"/></IJT>")
                .arg(prefix, id, path, QString::number(i + 1));
        const QString folder = server.dataFolder("tickets/" + prefix.right(2));
        write(folder + '/' + prefix + ".xml", ticket.toUtf8());
    }
    server.reactivate(ids.join(';'));
    QElapsedTimer time;
    time.start();
    server.start();
    while (!server.answers() && time.elapsed() < 60'000)
        QThread::msleep(5);
    std::printf("500 flows and %d jobs on their way: the server answers after %lld ms\n", jobs, time.elapsed());
    server.stop();
}

void turns(int jobs)
{
    ServerProcess server;
    const auto folder = [&](const QString &name) { return server.root() + '/' + name; };
    for (const QString id : {"1", "2"}) {
        FlowMaker maker(id, "Flow " + id);
        const auto zip = maker.element("Compress", "Zip");
        maker.connect(maker.folder("In", folder("in" + id)), zip);
        maker.connect(zip, maker.folder("Out", folder("out" + id)), "Move");
        maker.save(server.dataFolder("flows"));
    }
    server.reactivate("1;2");
    makeFiles(folder("in1"), jobs);
    server.start();
    while (countFiles(folder("out1")) == 0)
        QThread::msleep(10);

    QElapsedTimer all;
    QElapsedTimer pause;
    QElapsedTimer single;
    qint64 longestPause = 0;
    qint64 longestSingle = 0;
    int done = 0;
    int singles = 0;
    all.start();
    pause.start();
    while (done < jobs && all.elapsed() < 600'000) {
        if (const int now = countFiles(folder("out1")); now > done) {
            longestPause = std::max(longestPause, pause.restart());
            done = now;
        }
        if (countFiles(folder("out2")) == singles) {
            longestSingle = single.isValid() ? std::max(longestSingle, single.elapsed()) : 0;
            write(folder("in2/job %1.txt").arg(++singles), "x");
            single.start();
        }
        QThread::msleep(10);
    }
    std::printf(
        "%d jobs in %.1f s, with pauses of %lld ms at most; beside them %d single jobs of another flow, %lld ms at most\n", done,
        double(all.elapsed()) / 1000, longestPause, singles - 1, longestSingle);
    server.stop();
}

} // namespace

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    const auto number = [&](int usual) { return arguments.size() > 2 ? arguments[2].toInt() : usual; };
    const QString what = arguments.value(1);
    if (what.isEmpty() || what == "pass")
        pass(number(10'000));
    if (what.isEmpty() || what == "across")
        across(number(5'000));
    if (what.isEmpty() || what == "held")
        held(number(20'000));
    if (what.isEmpty() || what == "start")
        start(number(10'000));
    if (what.isEmpty() || what == "bin")
        bin(number(10'000));
    if (what.isEmpty() || what == "turns")
        turns(number(6'000));
    if (what.isEmpty() || what == "idle")
        idle(number(500));
    return 0;
}
