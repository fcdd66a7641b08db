#include "corekit/files/file_handler.h"
#include "corekit/test_server.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QRandomGenerator>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Somebody who puts files of his own into the folder and takes them away again.
class Customer
{
public:
    explicit Customer(const QString &folder, const QStringList &names) : m_folder(folder), m_names(names) {}

    void act()
    {
        const QString path = m_folder + '/' + m_names[QRandomGenerator::global()->bounded(m_names.size())];
        if (m_content.contains(path)) {
            EXPECT_EQ(contentOf(path), m_content.value(path)) << "somebody has touched it";
            QFile::remove(path);
            m_content.remove(path);
            return;
        }
        QFile file(path);
        if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly))
            return;
        const QByteArray content = "customer's " + QByteArray::number(++m_files);
        file.write(content);
        m_content.insert(path, content);
    }

    void leave()
    {
        for (const QString &path : m_content.keys())
            QFile::remove(path);
    }

private:
    const QString m_folder;
    const QStringList m_names;
    QHash<QString, QByteArray> m_content;
    int m_files = 0;
};

} // namespace

// Each server sends so many jobs; NEVARO_SENT_JOBS asks for more.
TEST(TwoServers, EachJobArrivesWholeAndOnceOverALineThatBreaks)
{
    const int jobs = std::max(15, qEnvironmentVariableIntValue("NEVARO_SENT_JOBS"));
    const QStringList names{"cover.pdf", "body.pdf", "Order"};
    const QTemporaryDir folder;
    const QString remote = folder.filePath("remote");
    const RealServer vsftpd("vsftpd", remote);
    const TestServer line("ftp/cutting_line.py", {QString::number(vsftpd.port), "1"});
    std::array<FlowBench, 2> benches;
    QStringList expected;
    for (FlowBench &bench : benches) {
        const FlowObject sender = bench.maker.element("FTPSend", "Send");
        setFields(sender, {{"FTPServer", "127.0.0.1"},
                           {"FTPPort", QString::number(line.port)},
                           {"FTPLogin", "ftp"},
                           {"DuplicateLogic", "Add version number"}});
        bench.maker.connect(bench.maker.element("SubmitHierarchy", "In", bench.in()), sender);
        for (int number = 0; number < jobs; ++number) {
            const QString name = names[number % names.size()];
            const QByteArray content = bench.in().toUtf8() + QByteArray::number(number);
            writeFile(bench.in() + u"/%1/"_s.arg(number) + (name == "Order" ? "Order/a.pdf" : name),
                      content + QByteArray(100'000, ' '));
            expected << content;
        }
        bench.start();
    }
    const auto isSent = [](const FlowBench &bench) { return FileHandler::getFileList(bench.in()).isEmpty(); };
    Customer customer(remote, {"cover.pdf", "cover2.pdf", "cover3.pdf", "cover9.pdf", "body.pdf", "body4.pdf", "Order2"});
    EXPECT_TRUE(waitFor(
        [&] {
            customer.act();
            for (const FlowBench &bench : benches) {
                for (const XmlNode &problem : bench.dashboard().children)
                    bench.retry(problem.attribute("ID"));
            }
            return std::ranges::all_of(benches, isSent);
        },
        std::chrono::seconds(60 + 5 * jobs)));
    customer.leave();

    QStringList found;
    for (const QString &file : FileHandler::getFileList(remote)) {
        const QByteArray content = contentOf(remote + '/' + file);
        EXPECT_FALSE(content.size() < 100'000 && !file.endsWith(".part")) << file;
        if (!file.contains(".part"))
            found << content.trimmed();
    }
    expected.sort();
    found.sort();
    EXPECT_EQ(found, expected) << FileHandler::getFileList(remote).join('\n');
}
