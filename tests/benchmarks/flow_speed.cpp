// How fast jobs pass, what an idle server costs, and how long a start takes. Prints what it measured; nothing fails by time.
//   flow_speed pass [files]    files of 10 KB through In -> Out, beside a plain loop that does the least possible
//   flow_speed idle [flows]    processor time of active flows in which nothing happens
//   flow_speed start [jobs]    a start with that many jobs on their way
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
#include <unistd.h>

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
        write(folder + QStringLiteral("/job %1.txt").arg(i), content);
}

int countFiles(const QString &folder)
{
    return int(QDir(folder).entryList(QDir::Files).size());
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

void pass(int count)
{
    ServerProcess server;
    FlowMaker maker("1", "Speed");
    const QString in = server.root() + "/in", out = server.root() + "/out";
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    maker.save(server.dataFolder("flows"));
    server.reactivate("1");
    const double least = plainLoop(server.root(), count);
    makeFiles(in, count);
    QThread::sleep(2); // the files come to rest
    QElapsedTimer time;
    time.start();
    server.start();
    double half = 0;
    while (countFiles(out) < count && time.elapsed() < 600'000) {
        if (half == 0 && countFiles(out) >= count / 2)
            half = double(time.elapsed()) / 1000;
        QThread::msleep(count > 20000 ? 500 : 20);
    }
    const double taken = double(time.elapsed()) / 1000;
    std::printf("%d files: plain loop %.2f s, through the flow %.2f s (%.0f files/s, %.0f %% of the plain loop's speed), first "
                "half %.2f s\n",
                count, least, taken, count / taken, 100 * least / taken, half);
    server.stop();
}

void idle(int flows)
{
    ServerProcess server(ServerProcess::Pace::AsInstalled);
    QStringList ids;
    for (int i = 1; i <= flows; ++i) {
        const QString id = QString::number(i), root = server.root() + "/flows/" + id;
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
        const QString id = QString::number(i), root = server.root() + "/flows/" + id;
        FlowMaker maker(id, "Flow " + id);
        const auto in = maker.folder("In", root + "/in"), out = maker.folder("Out", root + "/out");
        maker.connect(in, out).createField("Hold").setValue("Yes");
        maker.save(server.dataFolder("flows"));
        ids << id;
    }
    for (int i = 0; i < jobs; ++i) {
        const QString id = QString::number(i % 500 + 1), prefix = ZECore::JobName::prefixFor(quint32(i + 1));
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

} // namespace

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    const auto number = [&](int usual) { return arguments.size() > 2 ? arguments[2].toInt() : usual; };
    const QString what = arguments.value(1);
    if (what.isEmpty() || what == "pass")
        pass(number(10'000));
    if (what.isEmpty() || what == "start")
        start(number(10'000));
    if (what.isEmpty() || what == "idle")
        idle(number(500));
    return 0;
}
