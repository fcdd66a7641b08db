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

using namespace platform;

namespace {

void writeProgram(const QString &path, const QByteArray &lines)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(lines);
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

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
    EXPECT_TRUE(openDocument(document));
    EXPECT_TRUE(openFolder(dir.path()));
    EXPECT_TRUE(openUrl(QUrl("https://example.com/?a b")));
    EXPECT_FALSE(openUrl(QUrl("file:///etc/passwd")));
    EXPECT_FALSE(openFolder(document));

    writeProgram(dir.filePath("job.desktop"), "[Desktop Entry]\nExec=rm\n");
    writeProgram(dir.filePath("invoice.pdf"), "#!/bin/sh\nrm\n");
    QFile::copy("/bin/true", dir.filePath("true.pdf"));
    QFile::link(dir.filePath("job.desktop"), dir.filePath("link.pdf"));
    for (const char *name : {"job.desktop", "invoice.pdf", "true.pdf", "link.pdf", "none.pdf"})
        EXPECT_FALSE(openDocument(dir.filePath(name))) << name;

    QList<QByteArray> lines;
    EXPECT_TRUE(waitFor([&] {
        lines = contentOf(dir.filePath("opened")).trimmed().split('\n');
        return lines.size() >= 3;
    }));
    std::ranges::sort(lines);
    EXPECT_EQ(lines, QList<QByteArray>({dir.path().toLocal8Bit(), document.toLocal8Bit(), "https://example.com/?a%20b"}));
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
    const QString fonts = specialFolderPath(SpecialFolder::UserData) + "/fonts";
    {
        const ActiveFonts active(job.path()), again(job.path());
        const QStringList links = QDir(fonts).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        ASSERT_EQ(links.size(), 2);
        EXPECT_EQ(QFile::symLinkTarget(fonts + '/' + links[0]), job.path());
        QFile::link(job.path(), fonts + "/nevaro-99999999-1-1"); // left behind by a crash
        const ActiveFonts third(job.path());
        EXPECT_EQ(QDir(fonts).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 3);
    }
    EXPECT_TRUE(QDir(fonts).isEmpty());
}
