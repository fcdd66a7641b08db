/*
 * Sets up and runs single jobs for the configurator tests. use() loads a plug-in and connects its
 * element to the output folders, prepare() empties those folders and starts a run, and execute()
 * hands it to the plug-in and closes it. That order is required, since each step uses what the one
 * before has stored in the fixture.
 */
#include "configurators/configurator_run.h"

#include <QDirIterator>

// The first three are also the names of the traffic light properties, and use() relies on their
// coming before "Log".
static const QStringList outputFolders{"Success", "Warning", "Error", "Log"};

void ConfiguratorRun::SetUp()
{
    ElementRun::SetUp();
    qputenv("NEVARO_ROOT", root.path().toUtf8());
    standIns.installApplications();
}

void ConfiguratorRun::use(const QString &type, const Properties &properties)
{
    // The old instance is destroyed before the new one is loaded; a plain assignment would have
    // both alive for a moment.
    library.reset();
    library = loadPlugin(type);
    plugin = qobject_cast<IDawnlitPlugin *>(library.get());
    addElement(type);
    for (const auto &[name, value] : properties.asKeyValueRange()) {
        ASSERT_TRUE(element.hasField(name)) << name;
        element.getField(name).setValue(value);
    }
    if (element.getFieldAsString("ConnectionType") == "Move") {
        connect("Success");
        return;
    }
    for (const QString &level : outputFolders.first(3)) {
        // Each folder gets one light only, so the folder where a file lands tells its level.
        Properties lights{{"Success", "No"}, {"Warning", "No"}, {"Error", "No"}};
        lights[level] = "Yes";
        connect(level, lights);
    }
    connect("Log", {{"TrafficType", "Log"}, {"Error", "Yes"}});
}

void ConfiguratorRun::prepare(const Files &job, std::chrono::seconds timeout)
{
    for (const QString &folder : outputFolders)
        ASSERT_TRUE(QDir(root.filePath(folder)).removeRecursively() && QDir(root.path()).mkpath(folder));
    for (const auto &[name, content] : job.asKeyValueRange()) {
        // Null content means that the caller has put the job there already, while empty content
        // still writes an empty file.
        if (!content.isNull())
            writeFile(root.filePath("new/" + name), content);
    }
    tempFolder = root.filePath(hostileName);
    ASSERT_TRUE(QDir().mkpath(tempFolder));
    // The job is the first part of the first name, so "book/p2.pdf" starts the folder "book". All
    // names must share that part.
    startRun(root.filePath("new/" + job.firstKey().section('/', 0, 0)), tempFolder, timeout);
}

JobResult ConfiguratorRun::execute()
{
    const JobResult result = plugin->executeJob(*run);
    EXPECT_TRUE(run->close(result));
    EXPECT_EQ(QFileInfo::exists(run->jobPath()), result != JobResult::Finalize) << reason();
    EXPECT_TRUE(waitFor([&] { return standIns.runningProcesses().isEmpty(); })) << standIns.runningProcesses().join('\n');
    return result;
}

JobResult ConfiguratorRun::process(const QString &name, const QByteArray &content)
{
    prepare({{name, content}});
    return execute();
}

ConfiguratorRun::Files ConfiguratorRun::results(const QString &folder) const
{
    Files files;
    const QDir top(root.filePath(folder));
    for (QDirIterator file(top.path(), QDir::Files, QDirIterator::Subdirectories); file.hasNext();) {
        const QString path = top.relativeFilePath(file.next());
        const QString job = path.section('/', 0, 0);
        // Only the first part of the path carries a unique prefix; names inside a job folder stay
        // as they are.
        files.insert(JobName::fileNameWithoutPrefix(job) + path.mid(job.size()), contentOf(file.filePath()));
    }
    return files;
}

QString ConfiguratorRun::resultWords() const
{
    const QFileInfoList files = QDir(root.filePath("Success")).entryInfoList(QDir::Files);
    return files.size() == 1 ? wordsInPdf(files.first().filePath()) : "Not one result. " + reason();
}

QString ConfiguratorRun::reason() const
{
    const LogMessage record = run->log().lastRecord();
    return record.text + " <- " + record.argument;
}
