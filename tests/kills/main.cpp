// For developers: kills a process at each call that changes a file, for all kinds of steps and scripts, starts again, and counts
// the files. A kill at a random moment hardly ever meets the few calls between which a job could be lost.
#include "killed_process.h"
#include "scenario.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>

#include <cstdio>
#include <cstdlib>
#include <string_view>

using namespace Qt::StringLiterals;
using namespace std::string_view_literals;

namespace {

// Everything in the two folders is removed again and again, so they must be new ones.
std::optional<QString> newFolder(const char *path)
{
    const QString folder = QDir(QFile::decodeName(path)).absoluteFilePath(u"kills"_s);
    return QDir().mkdir(folder) ? std::optional(folder) : std::nullopt;
}

void empty(const QString &folder)
{
    QDir(folder).removeRecursively();
    QDir().mkdir(folder);
}

QString textOf(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// A companion counts only beside its file.
QStringList contentsOf(const QString &folder)
{
    QStringList contents;
    QDirIterator files(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QFileInfo file(files.next());
        const QString top = file.filePath().mid(folder.size() + 1).section(u'/', 0, 0);
        if (top == u"settings" || top == u"new")
            continue;
        const QString text = textOf(file.filePath());
        const bool isAlone = text.startsWith("._"_L1) && textOf(file.path() + u'/' + file.fileName().mid(2)) != text.mid(2);
        contents << text + (isAlone ? " without its file"_L1 : ""_L1);
    }
    return contents;
}

// Returns the number of calls after which something was wrong.
int killAtEachCall(const Scenario &scenario, const Places &places, Mishap mishap)
{
    int faults = 0;
    End end = End::Killed;
    int call = 0;
    while (end != End::Done && end != End::Failed) {
        ++call;
        empty(places.root);
        empty(places.elsewhere);
        end = killAtCall(call, scenario.prepare, scenario.act, mishap);
        const bool isSound = end != End::Failed && killAtCall(0, scenario.restart, [] {}) == End::Done;
        QStringList contents = contentsOf(places.root) + contentsOf(places.elsewhere);
        contents.sort();
        const bool mustBeDone = end == End::Survived;
        if (isSound && (mustBeDone ? contents == scenario.outcomes.back() : std::ranges::count(scenario.outcomes, contents) > 0))
            continue;
        ++faults;
        std::printf("  at call %d: %s%s\n", call, qUtf8Printable(contents.join(u", "_s)),
                    isSound ? "" : " (and the process or its restart has failed)");
    }
    std::printf("%s: %d calls, %d faults\n", qUtf8Printable(scenario.name), call - 1, faults);
    return faults;
}

} // namespace

int main(int count, char **arguments)
{
    const Mishap mishap = count > 1 && arguments[1] == "--errors"sv ? Mishap::DiskError : Mishap::Kill;
    if (mishap == Mishap::DiskError) {
        --count;
        ++arguments;
        // Whoever says that his step has failed has not crashed.
        qInstallMessageHandler([](QtMsgType type, const QMessageLogContext &, const QString &) {
            if (type == QtFatalMsg)
                std::_Exit(EXIT_FAILURE);
        });
    }
    if (count < 3) {
        std::fprintf(
            stderr,
            "Usage: kill_at_each_call [--errors] FOLDER OTHER_FOLDER [PART OF A NAME]\n"
            "Works in new folders named \"kills\" in these two, best on two disks, and removes them.\n"
            "With --errors, each call fails instead. Scripts are left out then, as theirs may do what they like about it.\n");
        return EXIT_FAILURE;
    }
    const std::optional<QString> root = newFolder(arguments[1]);
    const std::optional<QString> elsewhere = newFolder(arguments[2]);
    if (!root || !elsewhere) {
        std::fprintf(stderr, "A folder \"kills\" can't be made, or is there already.\n");
        return EXIT_FAILURE;
    }
    const Places places{*root, *elsewhere};
    const QString wanted = QString::fromLocal8Bit(count > 3 ? arguments[3] : "");
    int faults = 0;
    std::vector<Scenario> scenarios = stepScenarios(places);
    if (mishap == Mishap::Kill)
        std::ranges::move(scriptScenarios(places), std::back_inserter(scenarios));
    for (const Scenario &scenario : scenarios) {
        if (scenario.name.contains(wanted))
            faults += killAtEachCall(scenario, places, mishap);
    }
    QDir(*root).removeRecursively();
    QDir(*elsewhere).removeRecursively();
    return faults == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
