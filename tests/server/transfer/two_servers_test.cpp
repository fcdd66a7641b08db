/*
 * Two flow servers send their jobs to one FTP server through a line that keeps breaking, while a
 * customer changes files in the same remote folder. Both benches fill their input folders before
 * they start. A polling loop then lets the customer act and retries the reported problems until
 * both inputs are empty. At the end, the remote files are checked off against the contents that
 * were sent.
 */
#include "corekit/files/file_handler.h"
#include "corekit/test_server.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Somebody who has files in the folder, takes them away one after the other, and brings new ones.
class Customer
{
public:
    Customer(const QString &folder, const QStringList &names) : m_folder(folder)
    {
        for (const QString &name : names)
            bring(name);
    }

    void act()
    {
        // One file goes and one comes, so m_names keeps its length and takeFirst() does not meet
        // an empty list.
        takeAway(m_names.takeFirst());
        bring(u"theirs %1.pdf"_s.arg(++m_brought));
    }

    void leave()
    {
        for (const QString &name : std::as_const(m_names))
            takeAway(name);
    }

private:
    void bring(const QString &name)
    {
        writeFile(m_folder + '/' + name, "theirs");
        m_names << name;
    }

    void takeAway(const QString &name) const
    {
        // Compared before it is deleted, since a server that wrote over the customer's file would
        // otherwise leave no trace.
        EXPECT_EQ(contentOf(m_folder + '/' + name), "theirs") << name << " was touched";
        QFile::remove(m_folder + '/' + name);
    }

    const QString m_folder;
    QStringList m_names;
    int m_brought = 0;
};

} // namespace

// Each server sends so many jobs; NEVARO_SENT_JOBS asks for more.
TEST(TwoServers, EachJobArrivesWholeAndOnceOverALineThatBreaks)
{
    // The variable counts as 0 when it is unset or no number, so 15 is the least.
    const int jobs = std::max(15, qEnvironmentVariableIntValue("NEVARO_SENT_JOBS"));
    const QStringList names{"cover.pdf", "body.pdf", "Order"};
    const QTemporaryDir folder;
    const QString remote = folder.filePath("remote");
    const RealServer vsftpd("vsftpd", remote);
    // The jobs are called cover.pdf, body.pdf and Order too, so some of their names are taken from
    // the beginning.
    Customer customer(remote, {"cover.pdf", "cover2.pdf", "cover3.pdf", "cover9.pdf", "body.pdf", "body4.pdf", "Order2"});
    const TestServer line("ftp/cutting_line.py", {QString::number(vsftpd.port), "100"});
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
            // Folder and number make the content unique, though with 15 jobs each server uses each
            // name five times.
            const QByteArray content = bench.in().toUtf8() + QByteArray::number(number);
            // The spaces make the transfer long enough to be interrupted, and trimmed() takes them
            // off again below.
            writeFile(bench.in() + u"/%1/"_s.arg(number) + (name == "Order" ? "Order/a.pdf" : name),
                      content + QByteArray(100'000, ' '));
            expected << content;
        }
        bench.start();
    }
    const auto isSent = [](const FlowBench &bench) { return FileHandler::getFileList(bench.in()).isEmpty(); };
    EXPECT_TRUE(waitFor(
        [&] {
            customer.act();
            for (const FlowBench &bench : benches) {
                for (const XmlNode &problem : bench.dashboard().children)
                    bench.retry(problem.attribute("ID"));
            }
            return std::ranges::all_of(benches, isSent);
        },
        std::chrono::seconds(200 + 5 * jobs)));
    // What is left of the customer's files must go before the count, as their content is not among
    // the expected ones.
    customer.leave();

    for (const QString &file : FileHandler::getFileList(remote)) {
        const QByteArray content = contentOf(remote + '/' + file);
        // Remains of broken uploads do not count. removeOne() fails for a second copy, and the
        // size tells of a file that was cut off within its spaces, which trimmed() would hide.
        if (!file.contains(".part"))
            EXPECT_TRUE(content.size() > 100'000 && expected.removeOne(content.trimmed()))
                << file << " is a second copy or not whole";
    }
    EXPECT_EQ(expected, QStringList()) << "these have not arrived";
}
