#include "server/support/flow_maker.h"
#include "server/support/server_process.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QRandomGenerator>
#include <QThread>

namespace {

// More of it: NEVARO_KILL_FILES=1000 NEVARO_KILLS=50 server_tests --gtest_filter=Server.*Killed*
int wanted(const char *variable, int usual)
{
    const int value = qEnvironmentVariableIntValue(variable);
    return value > 0 ? value : usual;
}

QByteArray contentOf(int number)
{
    return QByteArray::number(number) + QByteArray(number * 37 % 5000, 'x');
}

QStringList filesIn(const QString &folder)
{
    return QDir(folder).entryList(QDir::Files | QDir::Hidden);
}

} // namespace

TEST(Server, LosesAndDoublesNoJobHoweverOftenItIsKilled)
{
    const int files = wanted("NEVARO_KILL_FILES", 150), kills = wanted("NEVARO_KILLS", 8);
    ServerProcess server;
    FlowMaker maker("1", "Three folders");
    const QString in = server.root() + "/in", middle = server.root() + "/middle", out = server.root() + "/out",
                  copies = server.root() + "/copies";
    const auto first = maker.folder("In", in), second = maker.folder("Middle", middle);
    maker.connect(first, second);
    maker.connect(second, maker.folder("Out", out));
    maker.connect(second, maker.folder("Copies", copies));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    for (int i = 0; i < files; ++i) {
        QFile file(in + QStringLiteral("/job %1.txt").arg(i));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(contentOf(i));
    }

    for (int i = 0; i < kills; ++i) {
        ASSERT_TRUE(server.start());
        QThread::msleep(QRandomGenerator::global()->bounded(100, 1500));
        ASSERT_TRUE(server.isRunning()) << "it ended by itself";
        server.kill();
    }
    ASSERT_TRUE(server.start());
    QElapsedTimer time;
    time.start();
    while ((filesIn(out).size() < files || filesIn(copies).size() < files) && time.elapsed() < 60'000)
        QThread::msleep(50);
    QThread::msleep(1000); // whatever is one too many has a moment to show
    EXPECT_TRUE(server.stop());

    for (const QString &folder : {out, copies}) {
        QMap<QByteArray, int> found;
        for (const QString &name : filesIn(folder)) {
            QFile file(folder + '/' + name);
            ASSERT_TRUE(file.open(QIODevice::ReadOnly));
            ++found[file.readAll()];
        }
        for (int i = 0; i < files; ++i)
            EXPECT_EQ(found.take(contentOf(i)), 1) << "job " << i << " in " << qPrintable(folder);
        EXPECT_TRUE(found.isEmpty());
    }
    EXPECT_EQ(filesIn(in).join(' ').toStdString(), "");
    EXPECT_EQ(filesIn(middle).join(' ').toStdString(), "");
}
