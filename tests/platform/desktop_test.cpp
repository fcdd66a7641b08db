/*
 * Checks opening things, listing printers and lending fonts, with small shell scripts in place of
 * the desktop's own tools. A SearchPath puts the test's folder at the front of PATH, so a search
 * for xdg-open or lpstat finds the script first. An opener may still be running when the call
 * returns, so the tests wait for the files that it writes. The font test needs no script and looks
 * at the links in a data folder of its own.
 */
#include "platform/fonts.h"
#include "platform/paths.h"
#include "platform/printers.h"
#include "platform/process.h"
#include "platform/shell.h"

#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <thread>

using namespace platform;

namespace {

// The owner keeps the right to write, so that a test can put another script in the same place. The
// file is closed on return, as Linux would not run it while it is open for writing.
void writeProgram(const QString &path, const QByteArray &lines)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(lines);
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// Changes PATH for its own lifetime. m_path is set before the constructor's body runs, so it holds
// the old value that the destructor puts back.
class SearchPath
{
public:
    explicit SearchPath(const QString &first) { qputenv("PATH", first.toLocal8Bit() + ':' + m_path); }
    ~SearchPath() { qputenv("PATH", m_path); }

private:
    const QByteArray m_path = qgetenv("PATH");
};

} // namespace

TEST(Shell, OpensWhatIsShownAndNothingThatWouldRun)
{
    QTemporaryDir dir;
    writeProgram(dir.filePath("xdg-open"), "#!/bin/sh\nprintf '%s\\n' \"$1\" >> " + dir.path().toLocal8Bit() + "/opened\n");
    const SearchPath path(dir.path());
    const QString document = dir.filePath("a job.pdf");
    writeProgram(document, "%PDF-1.4\n"); // shares of other systems show every file as a program
    EXPECT_EQ(openDocument(document), Opening::Done);
    EXPECT_EQ(openFolder(dir.path()), Opening::Done);
    EXPECT_EQ(openUrl(QUrl("https://example.com/?a b")), Opening::Done);
    EXPECT_EQ(openUrl(QUrl("file:///etc/passwd")), Opening::Refused);
    EXPECT_EQ(openFolder(document), Opening::NotThere);

    // The name alone must not decide: besides a starter there are a script and a binary that call
    // themselves PDF, and a harmless name that links to the starter.
    writeProgram(dir.filePath("job.desktop"), "[Desktop Entry]\nExec=rm\n");
    writeProgram(dir.filePath("invoice.pdf"), "#!/bin/sh\nrm\n");
    QFile::copy("/bin/true", dir.filePath("true.pdf"));
    QFile::link(dir.filePath("job.desktop"), dir.filePath("link.pdf"));
    for (const char *name : {"job.desktop", "invoice.pdf", "true.pdf", "link.pdf"})
        EXPECT_EQ(openDocument(dir.filePath(name)), Opening::Refused) << name;
    EXPECT_EQ(openDocument(dir.filePath("none.pdf")), Opening::NotThere);

    QList<QByteArray> lines;
    EXPECT_TRUE(waitFor([&] {
        lines = contentOf(dir.filePath("opened")).trimmed().split('\n');
        return lines.size() >= 3;
    }));
    // The scripts may write in any order. Sorted by bytes, the folder comes before the document,
    // whose path begins with it, and a slash before the h of the address.
    std::ranges::sort(lines);
    EXPECT_EQ(lines, QList<QByteArray>({dir.path().toLocal8Bit(), document.toLocal8Bit(), "https://example.com/?a%20b"}));
}

TEST(Shell, TellsWhenNoProgramIsThereAndLeavesOneThatStays)
{
    QTemporaryDir dir;
    const SearchPath path(dir.path());
    writeProgram(dir.filePath("xdg-open"), "#!/bin/sh\nexit 3\n");
    EXPECT_EQ(openUrl(QUrl("https://example.com")), Opening::NoProgram);

    const QByteArray started = dir.path().toLocal8Bit() + "/started";
    const QByteArray note = dir.path().toLocal8Bit() + "/ended";
    writeProgram(dir.filePath("xdg-open"), "#!/bin/sh\n: > " + started + "\nsleep 2\necho done > " + note + "\n");
    std::stop_source quitting;
    const std::jthread quits([&] {
        // Asking to stop only once the script runs makes sure that the request meets a running
        // program. The script sleeps on and must still write its note.
        EXPECT_TRUE(waitFor([&] { return QFile::exists(started); }));
        quitting.request_stop();
    });
    EXPECT_EQ(openUrl(QUrl("https://example.com"), quitting.get_token()), Opening::Done);
    EXPECT_TRUE(waitFor([&] { return contentOf(note) == "done\n"; }));
}

TEST(Printers, AreThoseThatThePrintSystemNames)
{
    QTemporaryDir dir;
    const SearchPath path(dir.path());
    writeProgram(dir.filePath("lpstat"), "#!/bin/sh\n[ $1 = -e ] && echo Proofer && echo Laser\n");
    EXPECT_EQ(printerNames(), QStringList({"Proofer", "Laser"}));
    writeProgram(dir.filePath("lpstat"), "#!/bin/sh\nexit 1\n");
    EXPECT_EQ(printerNames(), QStringList());
}

TEST(Fonts, AreKnownAsLongAsTheObjectLives)
{
    QTemporaryDir job;
    QTemporaryDir data;
    const QByteArray before = qgetenv("XDG_DATA_HOME");
    const auto restore = qScopeGuard([&before] { qputenv("XDG_DATA_HOME", before); });
    qputenv("XDG_DATA_HOME", data.path().toUtf8());
    const QString fonts = data.filePath("fonts");
    {
        const ActiveFonts active(job.path());
        const ActiveFonts again(job.path());
        const QStringList links = QDir(fonts).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        ASSERT_EQ(links.size(), 2);
        EXPECT_EQ(QFile::symLinkTarget(fonts + '/' + links[0]), job.path());
        QFile::link(job.path(), fonts + "/nevaro-99999999-1-1"); // left behind by a crash
        const ActiveFonts third(job.path());
        // Two links and the stale one make three. The third object removes the stale one and adds
        // its own, which leaves three; without the removal there would be four.
        EXPECT_EQ(QDir(fonts).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 3);
    }
    EXPECT_TRUE(QDir(fonts).isEmpty());
}
