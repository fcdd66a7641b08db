/*
 * Takes one job through FlightCheck by way of files: the job is copied beside the program, a
 * command file is written, the program is run, and its result and report are read back. check()
 * fixes the order, because later steps read members that earlier ones fill, and old files must be
 * gone before new ones are awaited. A marker file, named in the command file, is the sign that the
 * work is done. describeOutcome then moves the output into the work folder and sets the level.
 */
#include "configurators/flight_check/flight_check_job.h"

#include "configurators/flight_check/ground_controls.h"
#include "configurators/flight_check/result_file.h"
#include "configurators/frame/configurator.h"
#include "configurators/frame/job_files.h"
#include "configurators/frame/running_program.h"
#include "corekit/files/job_name.h"
#include "corekit/flow/file_filter.h"
#include "corekit/text/encode.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/file_replacement.h"
#include "platform/installed_programs.h"

using namespace Qt::StringLiterals;
using namespace ZECore;
using Helmfern::Encode;

namespace configurators {

// The name depends on the job's path alone, so a repeated run gets the same folder, and
// prepareFolder can find what an earlier one left there.
static QString folderNameFor(const QString &jobPath)
{
    return u'_' + JobName::getPrefix(QFileInfo(jobPath).fileName()) + "_CorvaneJobFolder"_L1;
}

// Members are initialised in the order in which the header declares them. m_folder needs
// m_programFolder, and the three file paths need m_folder, so that order must be kept. The result
// and the report lie beside the folder, the command file inside it.
FlightCheckJob::FlightCheckJob(JobRun &run, const QString &program)
    : m_run(run), m_program(program), m_programFolder(QFileInfo(program).absolutePath()),
      m_folder(m_programFolder.filePath(folderNameFor(run.jobPath()))), m_resultFile(m_folder + ".res.txt"_L1),
      m_reportFile(m_folder + ".rep.txt"_L1), m_commandFile(m_folder + "/conf.cfg"_L1)
{
}

void FlightCheckJob::check(CustomPartData &data)
{
    const QString source = followLink(m_run.jobPath());
    prepareFolder();
    const QFileInfo copy(copyIntoFolder(source));
    // The path is made relative to the program's folder. If the prefix is 00A1 and the copy is
    // named ad.pdf, this gives _00A1_CorvaneJobFolder/ad.pdf. For a job folder, the main file is
    // looked for in the copy, and a link to it is followed.
    m_mainFile = m_programFolder.relativeFilePath(copy.isDir() ? followLink(findMainFile(copy.filePath())) : copy.filePath());

    m_groundControlsFile =
        requiredProperty(m_run, XMLKey::GROUNDCONTROLSFILE, u"FlightCheck ground controls file not specified in properties"_s);
    // The value for the installed ground controls stands for no path, so it is spared the file
    // test.
    if (m_groundControlsFile != installedGroundControls && !QFileInfo(m_groundControlsFile).isFile())
        failJob(u"Ground controls file '%1' does not exist"_s, m_groundControlsFile);
    m_groundControlsSet =
        requiredProperty(m_run, XMLKey::GROUNDCONTROLSSET, u"FlightCheck ground controls set not specified in properties"_s);
    m_reportType = requiredProperty(m_run, XMLKey::REPORTTYPE, u"Report type not specified in properties"_s);

    // A marker that was already there would make runProgram take the work as done at once, so the
    // job fails if it can't be removed.
    const QString marker = m_folder + u'/' + copy.completeBaseName() + ".fns"_L1;
    if (QFileInfo::exists(marker) && !FileHandler::remove(marker))
        failJob(u"Can't remove file '%1'"_s, marker);
    writeCommandFile(marker);
    m_run.log().log(LogType::Progress, u"Executing task..."_s);
    runProgram(marker);
    m_run.log().log(LogType::Info, u"FlightCheck finished processing job"_s, LogWeight::Decisive);
    describeOutcome(data);
    // The outcome has been described by now, so a folder that can't be removed is worth only a
    // warning.
    if (!FileHandler::remove(m_folder))
        m_run.log().log(LogType::Warning, u"Can't remove file '%1'"_s, m_folder, LogWeight::Decisive);
}

// An earlier run of the same job may have left its folder, and results that must not be taken for this run's.
void FlightCheckJob::prepareFolder()
{
    // The paths are registered before anything is created, so that a failure at a later step still
    // leaves them to m_cleaner.
    for (const QString &path : {m_folder, m_resultFile, m_reportFile})
        m_cleaner.add(path);
    for (const QString &path : {m_resultFile, m_reportFile}) {
        if (QFileInfo::exists(path) && !FileHandler::remove(path))
            failJob(u"Can't remove file '%1'"_s, path);
    }
    if (QFileInfo::exists(m_folder) && !FileHandler::cleanupFolder(m_folder))
        failJob(u"Failed to cleanup folder '%1'"_s, m_folder);
    // mkpath also succeeds when the folder is already there, so one that was just emptied is used
    // again.
    if (!QDir().mkpath(m_folder))
        failJob(u"Failed to create folder '%1'"_s, m_folder);
}

// The command file is written in the legacy code page, so characters outside it are replaced in the name of a copy.
static QString nameForCopy(const QString &path)
{
    QString name = workingNameOf(path);
    for (QChar &character : name) {
        // A character that doesn't come back unchanged from the code page becomes an underscore.
        // Where the page has no Greek letters, Ω1.pdf is copied as _1.pdf.
        if (Encode::decodeLocal(Encode::encodeLocal(character)) != character)
            character = u'_';
    }
    return name;
}

// Serves the job and the ground controls file alike, so both end up in the one folder under names
// that the command file can hold.
QString FlightCheckJob::copyIntoFolder(const QString &path) const
{
    const QString copy = m_folder + u'/' + nameForCopy(path);
    if (!copyForWork(m_run, path, copy))
        failJob(u"Failed to copy file '%1'"_s, path);
    return copy;
}

static std::unique_ptr<FileFilter> mainFileFilter(const FlowObject &element)
{
    const FlowObjectField field = element.getField(XMLKey::MAINFILEFILTER);
    if (field.getValue().isEmpty())
        failJob(u"Main file filter not specified in properties"_s);
    if (field.getSubType().isEmpty())
        failJob(u"Main file filter not properly specified in properties"_s);
    // The automatic choice goes by file name alone. A question mark stands for one character, so
    // *.fh? takes fh9 but not fh, which has a pattern of its own. Other subtypes are left to the
    // metadata filter.
    if (field.getSubType().toLower() == XMLValues::EDITOR_AUTOMATIC) {
        return FileFilter::getPatternsFilter(u"*.qxd;*.p65;*.pm?;*.psd;*.ai;*.mif;*.indd;*.pdf;*.doc;*.pub;*.ppt;*.fh;*.fh?;"
                                             "*.crtr;*.ccx;*.ps;*.eps;*.prn"_s.split(u';'));
    }
    std::unique_ptr<FileFilter> filter = FileFilter::getMetadataFilter(field);
    if (!filter)
        failJob(u"Can't create main file filter"_s);
    return filter;
}

// The first file that the filter accepts, breadth first.
QString FlightCheckJob::findMainFile(const QString &folder) const
{
    bool isNumber = false;
    // An empty or non-numeric value fails here. Zero or a negative number passes, but then no
    // level is searched and the job fails at the end because no main file was found.
    const int levels = m_run.element().getFieldAsString(XMLKey::MAINFILELEVELS).toInt(&isNumber);
    if (!isNumber)
        failJob(u"Main file levels not specified in properties"_s);
    const std::unique_ptr<FileFilter> filter = mainFileFilter(m_run.element());
    QStringList folders{folder};
    for (int level = 1; level <= levels && !folders.isEmpty(); ++level) {
        // Takes out the folders of this level and leaves the list empty for those of the next.
        // With 2 levels and a job that holds a/b, the files in the job and in a are looked at,
        // those in b aren't.
        for (const QString &path : std::exchange(folders, {})) {
            for (const QFileInfo &entry : listCopiedFolder(path)) {
                // This comes before both tests, so hidden folders aren't entered either.
                if (entry.isHidden())
                    continue;
                if (entry.isFile() && filter->matches(entry, &m_run.ticket(), &m_run.log()))
                    return entry.filePath();
                // Linked folders aren't entered, so a link can't lead the search in circles or out
                // of the copy.
                if (entry.isDir() && !entry.isSymLink())
                    folders.append(entry.filePath());
            }
        }
    }
    failJob(u"Can't find main file"_s);
}

// Asked when the command file is written and again when the output is collected, so a report is
// expected only if FlightCheck was told to save one.
bool FlightCheckJob::wantsReport() const
{
    return m_reportType == XMLValues::REPORT || m_reportType == XMLValues::REPORTANDRESULT;
}

// The first entry of the record's "Settings" is the header, for a FlightCheck that expects another one.
static QString commandFileHeader()
{
    return platform::installedPrograms(u"FlightCheck"_s).value(0).settings.value(0, u"FlightCheck"_s);
}

void FlightCheckJob::writeCommandFile(const QString &marker) const
{
    QStringList lines{u'[' + commandFileHeader() + u']', u"FileCount=1"_s, "File-1="_L1 + m_mainFile};
    // The file is copied into the job's folder first, as FlightCheck reads only beside its
    // program. For the installed ground controls the line is left out.
    if (m_groundControlsFile != installedGroundControls)
        lines << "GroundControlsFile="_L1 +
                     m_programFolder.relativeFilePath(copyIntoFolder(settingsFor(m_run, m_groundControlsFile)));
    lines << "GroundControlsSet="_L1 + m_groundControlsSet;
    if (wantsReport())
        lines << u"SaveReport=1"_s;
    // Results are requested whatever the report type is, because describeOutcome takes the level
    // from them.
    lines << u"SaveResults=1"_s << u"AutoClose=1"_s << "Finished="_L1 + marker;

    QByteArray text;
    for (const QString &line : std::as_const(lines)) {
        // The format has one value to a line, so a break inside a value would start a line of its
        // own, which FlightCheck could read as another setting.
        if (line.contains(u'\n') || line.contains(u'\r'))
            failJob(u"FlightCheck can't be given a value with a line break: %1"_s, line);
        // Names made by nameForCopy already fit. This catches the rest, such as the set's name or
        // a file deep in a job folder, where replacing a character would name something else.
        if (Encode::decodeLocal(Encode::encodeLocal(line)) != line)
            failJob(u"FlightCheck can't be given a value with characters outside its code page: %1"_s, line);
        text += Encode::encodeLocal(line) + '\n';
    }
    if (!platform::replaceFile(m_commandFile, text))
        failJob(u"Can't create config file '%1'"_s, m_commandFile);
}

void FlightCheckJob::runProgram(const QString &marker) const
{
    RunningProgram program;
    // The program starts in its own folder, the one to which the paths of the main file and the
    // ground controls file are relative.
    if (!program.start(m_program, {"::"_L1 + m_commandFile}, m_programFolder.path()))
        failJob(u"Error while starting FlightCheck"_s);
    // The wait can also end without the marker, which is why it is looked for again below.
    program.waitUntil([&] { return QFileInfo::exists(marker); }, m_run.stopToken());
    // A result file that was cut off may lack just the errors. An empty one says that there are none, if the work was done.
    const QFileInfo result(m_resultFile);
    // Without the marker, a failed program or an empty result file ends the job. A result file
    // with content is accepted, and one that is missing is reported later by takeOutput.
    if (!QFileInfo::exists(marker) && (program.hasFailed() || (result.exists() && result.size() == 0)))
        failJob(u"FlightCheck has ended before its work was done"_s);
    program.letClose(m_run.stopToken());
}

// Moves a file of FlightCheck's into the run's work folder, from where it is delivered.
QString FlightCheckJob::takeOutput(const QString &path, const QString &name, const QString &missingMessage) const
{
    if (!QFileInfo::exists(path))
        failJob(missingMessage, name);
    const QString target = workFolderOf(m_run) + u'/' + name;
    if (!FileHandler::rename(path, target))
        failJob(u"Failed to copy file '%1'"_s, path);
    return target;
}

void FlightCheckJob::describeOutcome(CustomPartData &data) const
{
    // The output is named after the job and not after the copy, in whose name characters may have
    // been replaced.
    const QString baseName = QFileInfo(workingNameOf(m_run.jobPath())).completeBaseName();
    // The result file is taken in each case, since the level comes from it. It joins the logs only
    // for the report types that ask for it.
    const QString resultPath = takeOutput(m_resultFile, baseName + ".res"_L1, u"Can't find result file '%1'"_s);
    const ResultFile result(resultPath);
    data.level = result.level();
    // The job itself goes on, not the copy that FlightCheck worked on.
    data.dataPaths = {m_run.jobPath()};
    if (wantsReport())
        data.logPaths.append(takeOutput(m_reportFile, baseName + ".rep"_L1, u"Can't find report file '%1'"_s));
    if (m_reportType == XMLValues::RESULT || m_reportType == XMLValues::REPORTANDRESULT)
        data.logPaths.append(resultPath);
    if (m_reportType == XMLValues::XMLSUMMARY) {
        XmlNode summary{.name = u"FlightCheckResults"_s};
        summary.add(u"JobName"_s, m_mainFile);
        summary.add(u"GroundControlFile"_s, m_groundControlsFile);
        summary.add(u"GroundControlSet"_s, m_groundControlsSet);
        result.addSections(summary);
        data.logPaths.append(data.workFolder + u'/' + baseName + ".xml"_L1);
        if (!summary.save(data.logPaths.last()))
            failJob(u"Can't save the XML summary file '%1'"_s, data.logPaths.last());
    }
    // The file added last becomes the main log. With REPORTANDRESULT the report is added first and
    // the result second, so it is the result.
    if (!data.logPaths.isEmpty())
        data.logPath = data.logPaths.last();
}

} // namespace configurators
