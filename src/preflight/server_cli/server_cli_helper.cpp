#include "preflight/server_cli/server_cli_helper.h"

#include "platform/file_replacement.h"
#include "platform/installed_programs.h"
#include "preflight/protocol/engine.h"

#include <QFileInfo>
#include <QProcess>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace preflight {

// Empty when the program is not installed.
static QString locateServerCli()
{
    QString folder = engineFolder(EngineRecord::Newer);
    if (const auto opener = platform::programForFileType(u"Corvane.cvh"_s); folder.isEmpty() && opener)
        folder = QFileInfo(opener->path).absolutePath();
    for (const QString &name : {u"/VelmoraServerCLI"_s, u"/VelmoraServerCLI.exe"_s}) {
        if (!folder.isEmpty() && QFileInfo(folder + name).isFile())
            return folder + name;
    }
    return {};
}

ServerCliHelper::ServerCliHelper(LineProtocol &protocol)
    : m_protocol(protocol), m_folder(u"Velmora9Helper"_s),
      m_places{.folder = m_folder.path(), .taskReport = m_folder.path() + "/TaskReport.xml"_L1}
{
    protocol.addCommand(u"Process"_s, [this] { process(); });
    // The reports stay until the next task, so there is nothing to release.
    protocol.addCommand(u"FinalizeProcess"_s, [] {});
    protocol.addListCommand(u"GetStats"_s, [this] { writeStatistics(); });
    protocol.addListCommand(u"ListErrors"_s, [this] { listMessages(MessageKind::Error); });
    protocol.addListCommand(u"ListWarnings"_s, [this] { listMessages(MessageKind::Warning); });
    protocol.addListCommand(u"ListFixes"_s, [this] { listMessages(MessageKind::Fix); });
    protocol.addListCommand(u"ListProfiles"_s, [this] { listMutators(MutatorKind::Profile); });
    protocol.addListCommand(u"ListActions"_s, [this] { listMutators(MutatorKind::ActionList); });
    m_iccProfiles.addListCommands(protocol);
}

void ServerCliHelper::startUp()
{
    constexpr int notInstalled = -1;
    constexpr int tooOld = -4;
    constexpr int oldestUpdate = 2;
    static const QRegularExpression banner(uR"(Corvane Velmora Server CLA \d+.+update (\d+) Build \d+)"_s);
    m_folder.make();
    m_program = locateServerCli();
    if (m_program.isEmpty())
        throw CommandError{notInstalled, u"Incompatible version of Velmora Server"_s};
    const std::optional<Run> run = runProgram({u"-version"_s});
    if (!run || run->exitCode != 0 || banner.match(QString::fromUtf8(run->output)).captured(1).toInt() < oldestUpdate)
        throw CommandError{tooOld, u"Please upgrade Velmora Server to version 9 update 2"_s};
    m_iccProfiles.scanInstalled(QFileInfo(m_program).path());
}

void ServerCliHelper::process()
{
    Parameters &parameters = m_protocol.parameters();
    // Should a name's query fail, the lists must not answer with the job before this one.
    m_hasLastRunFailed = true;
    ProcessFiles files;
    files.profile = resolve(MutatorKind::Profile, Reference::parse(parameters.text(u"Profile"_s)));
    for (const Reference &list : actionListsOf(parameters))
        files.actionLists.append(resolve(MutatorKind::ActionList, list));

    const QString ownReport = m_folder.path() + "/ReportXml.xml"_L1;
    QFile::remove(ownReport);
    m_xmlReport = parameters.text(wantsXmlReport(parameters) ? u"Report"_s : u"AdditionalXMLReport"_s);
    if (m_xmlReport.isEmpty())
        m_xmlReport = ownReport;
    files.xmlReport = m_xmlReport;
    runServerCli(processTask(m_places, parameters, files, m_iccProfiles));
}

// A name that the engine does not list is passed on as it is, for the engine to complain about.
QString ServerCliHelper::resolve(MutatorKind kind, const Reference &reference)
{
    if (reference.kind != Reference::Name)
        return reference.text;
    if (!m_mutators[kind].contains(reference.text))
        queryMutators(kind);
    const QString file = m_mutators[kind].value(reference.text);
    return file.isEmpty() ? reference.text : QFileInfo(file).absoluteFilePath();
}

void ServerCliHelper::queryMutators(MutatorKind kind)
{
    m_mutators.remove(kind);
    runServerCli(queryTask(m_places, kind));
    m_mutators.insert(kind, readMutators(m_places.taskReport));
}

void ServerCliHelper::listMutators(MutatorKind kind)
{
    queryMutators(kind);
    for (const QString &name : m_mutators[kind].keys())
        m_protocol.writeLine(listKeyOf(kind) + name);
}

void ServerCliHelper::requireTaskReport() const
{
    if (!QFileInfo::exists(m_places.taskReport))
        throw CommandError{unreadableReport, u"Not processed yet"_s};
}

void ServerCliHelper::listMessages(MessageKind kind)
{
    if (m_hasLastRunFailed)
        return;
    requireTaskReport();
    QList<ReportEntry> entries = readEntries(m_xmlReport);
    entries.removeIf([kind](const ReportEntry &entry) { return entry.kind != kind; });
    // Findings in a form that we can't read must not make the file look faultless.
    static const QMap<MessageKind, QString> countNames{{MessageKind::Error, u"Errors"_s}, {MessageKind::Warning, u"Warnings"_s}};
    if (entries.isEmpty() && readCounts(m_places.taskReport).value(countNames.value(kind)).toInt() > 0)
        throw CommandError{unreadableReport, u"Cannot open report file for results"_s};
    for (const ReportEntry &entry : std::as_const(entries))
        m_protocol.writeMessage(entry.actionId, entry.occurrences, entry.message);
}

void ServerCliHelper::writeStatistics()
{
    requireTaskReport();
    const QMap<QString, QString> counts = readCounts(m_places.taskReport);
    for (const QString &name : {u"Warnings"_s, u"Errors"_s, u"Fixes"_s}) {
        if (!counts.contains(name))
            throw CommandError{unreadableReport, u"Cannot get processing info"_s};
        m_protocol.writeLine(name + u'=' + counts.value(name));
    }
}

void ServerCliHelper::runServerCli(const QByteArray &configuration)
{
    constexpr int noConfiguration = 1;
    m_hasLastRunFailed = true;
    m_folder.make();
    QFile::remove(m_places.taskReport);
    const QString file = m_folder.path() + "/config.xml"_L1;
    if (!platform::replaceFile(file, configuration))
        throw CommandError{noConfiguration, u"Cannot initialize configuration file"_s};

    const std::optional<Run> run = runProgram({u"-config"_s, file});
    if (run && run->exitCode == 0) {
        m_hasLastRunFailed = false;
        return;
    }
    const CommandError error =
        run ? readError(m_places.taskReport, run->exitCode) : CommandError{noResults, u"Velmora Server CLI hung or crashed"_s};
    m_folder.remove();
    throw error;
}

// None when the program did not end by itself. It stays in the helper's process group, and so ends when the element kills that.
std::optional<ServerCliHelper::Run> ServerCliHelper::runProgram(const QStringList &arguments)
{
    QProcess process;
    process.setStandardInputFile(QProcess::nullDevice());
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(m_program, arguments);
    if (!process.waitForFinished(int(waitingTimeOf(m_protocol.parameters()).count()))) {
        process.kill();
        process.waitForFinished();
        return std::nullopt;
    }
    if (process.exitStatus() == QProcess::CrashExit)
        return std::nullopt;
    return Run{process.exitCode(), process.readAllStandardOutput()};
}

} // namespace preflight
