/*
 * Runs one preflight job: run() fills a configuration from the parameters, makes it current, opens
 * and processes the input, and saves the PDF and the reports. The library fills the configuration,
 * document and report handles through their addresses, and they stay in members until the
 * destructor. writeStatistics() and writeMessages() read the report handle afterwards, so run()
 * has to come first.
 */
#include "preflight/library/process_state.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace preflight {

// Two sets of colour settings over the same parameters and profiles, told apart by the last
// argument. configureColours() uses the first for images or for everything, and the second for the
// other objects.
ProcessState::ProcessState(CvlLibrary &library, Parameters &parameters, const IccProfiles &profiles)
    : m_library(library), m_parameters(parameters), m_imageColours(library, parameters, profiles, {}),
      m_otherColours(library, parameters, profiles, u"2"_s)
{
}

// Uses call() and drops the results, because a destructor must not throw. A handle is still 0 here
// when run() ended before the library filled it.
ProcessState::~ProcessState()
{
    m_library.call("DeletePdfHandle", &m_document);
    m_library.call("DeleteReportHandle", &m_report);
    m_library.call("CloseConfiguration", &m_configuration);
}

void ProcessState::run(Mutators &mutators)
{
    m_library.ensureInitialised();
    configure(mutators);

    // Held in a named string because wide() gives a pointer into the text, which has to last until
    // the library has read it.
    const QString input = m_parameters.text(u"Input"_s);
    const cvl::FilePath inputPath{.path = wide(input)};
    const cvl::CreatePdf open{.path = &inputPath, .document = &m_document};
    m_library.require("CreatePdfHandle", &open);
    const cvl::ProcessOptions options;
    const cvl::Process process{.document = &m_document, .report = &m_report, .options = &options};
    m_library.require("Process", &process);

    savePdf();
    // When XML is wanted, the file named by "Report" is itself the XML report and no second one is
    // written. Otherwise "AdditionalXMLReport" can ask for one beside it, except with the older
    // generation.
    const bool isXml = wantsXmlReport(m_parameters);
    saveReport(isXml ? "ExportXMLReport" : "SaveReport", m_parameters.text(u"Report"_s));
    if (isXml || m_library.generation() == Generation::Older)
        return;
    if (const QString additional = m_parameters.text(u"AdditionalXMLReport"_s); !additional.isEmpty())
        saveReport("ExportXMLReport", additional);
}

void ProcessState::configure(Mutators &mutators)
{
    // Has to come first, because each setter below passes this handle.
    m_library.require("CreateConfiguration", &m_configuration);
    setText(cvl::Language, languageCodeOf(m_parameters));
    if (const QString fonts = m_parameters.text(u"FontFolder"_s); !fonts.isEmpty())
        setPath(cvl::FontFolder, fonts, cvl::AsSent);
    setNumber(cvl::Units, unitCodeOf(m_parameters));

    const Reference profile = Reference::parse(m_parameters.text(u"Profile"_s));
    if (profile.kind == Reference::None)
        setNumber(cvl::ClearMutators, cvl::ProfileItem);
    else
        addMutator(mutators, MutatorKind::Profile, profile);
    // Stands before the loop because each turn adds one list; after the loop, the clearing would
    // hit the lists just added.
    setNumber(cvl::ClearMutators, cvl::ActionListItem);
    for (const Reference &list : actionListsOf(m_parameters))
        addMutator(mutators, MutatorKind::ActionList, list);

    configureVarnet();
    m_library.require("SetAsCurrentConfiguration", &m_configuration);
    configureColours();
    setPath(cvl::ReportTemplate, reportTemplate(), cvl::Composed);
}

// A reference that is a path goes to the library as it is. For the others, the mutators first turn
// the name into a path.
void ProcessState::addMutator(Mutators &mutators, MutatorKind kind, const Reference &reference)
{
    if (reference.kind == Reference::Path)
        setPath(cvl::AddMutator, reference.text, cvl::AsSent);
    else
        setPath(cvl::AddMutator, mutators.resolve(kind, reference.text), cvl::Composed);
}

void ProcessState::configureVarnet()
{
    // This value stays for anything but "Stop" and "Start", a missing parameter included; those
    // two overwrite it below.
    setNumber(cvl::VarnetWorkflow, cvl::KeepVarnet);
    setNumber(cvl::History, historyCodeOf(m_parameters));
    const QString varnet = m_parameters.all().value(u"Varnet"_s);
    if (varnet == "Stop"_L1) {
        setNumber(cvl::VarnetWorkflow, cvl::StopVarnet);
    } else if (varnet == "Start"_L1) {
        setNumber(cvl::VarnetWorkflow, cvl::StartVarnet);
        m_library.require("SetBoolToSetting", &m_configuration, cvl::Int(cvl::IsVarnetStarted), cvl::Int(true));
    }
    setText(cvl::UserName, m_parameters.text(u"UserName"_s));
    setText(cvl::CompanyName, m_parameters.text(u"CompanyName"_s));
    setText(cvl::EmailAddress, m_parameters.text(u"EmailAddress"_s));
}

void ProcessState::configureColours()
{
    // "Different" gives two blocks, one for images and one for other objects, the second with
    // true. "Off" gives the same two blocks, but the second with false. Any other value, or none,
    // gives a single block that covers everything.
    const QString otherObjects = m_parameters.all().value(u"OtherColorMgmt"_s);
    const bool isDifferent = otherObjects == "Different"_L1;
    const bool hasTwoBlocks = isDifferent || otherObjects == "Off"_L1;
    const cvl::ColourScope scope = hasTwoBlocks ? cvl::Images : cvl::Everything;
    m_library.require("ConfigureColorManagement", &m_configuration,
                      m_imageColours.block(scope, m_parameters.flag(u"ColorManaged"_s)));
    if (hasTwoBlocks)
        m_library.require("ConfigureColorManagement", &m_configuration, m_otherColours.block(cvl::OtherObjects, isDifferent));
}

// Generation 4 has no annotated reports, and falls back on the library's own templates.
QString ProcessState::reportTemplate() const
{
    const bool isOlder = m_library.generation() == Generation::Older;
    const QString folder = reportTemplatesFolder(int(m_library.generation()));
    QString style = reportStyleOf(m_parameters);
    if (isOlder && style.startsWith("Annotated"_L1))
        style = u"Default"_s;
    // For example, an older library with a style that begins with "Annotated" gets
    // "ServerReportDefault.prefs", and if that file does not exist,
    // "Default/LibraryReportDefault.prefs" in the same folder. For the newer generation the first
    // path is returned without a look at the disk.
    const QString path = folder + u"/ServerReport%1.prefs"_s.arg(style);
    if (isOlder && !QFileInfo::exists(path))
        return folder + u"/Default/LibraryReport%1.prefs"_s.arg(style);
    return path;
}

void ProcessState::savePdf()
{
    const QString output = m_parameters.text(u"Output"_s);
    const cvl::FilePath path{.path = wide(output)};
    cvl::SavePdf save = m_library.sized(cvl::SavePdf{.document = m_document, .path = &path});
    // These two fields are set only for the newer generation. "None" or a missing parameter leaves
    // both false, "Web" makes both true, and any other value sets optimize alone.
    if (m_library.generation() == Generation::Newer) {
        const QString optimization = m_parameters.all().value(u"Optimization"_s, u"None"_s);
        save.optimize = optimization != "None"_L1;
        save.forWeb = optimization == "Web"_L1;
    }
    m_library.require("SavePdf", &std::as_const(save));
}

// Both export functions take the same block, so the function's name alone decides the format.
void ProcessState::saveReport(const char *function, const QString &path)
{
    const cvl::FilePath file{.path = wide(path)};
    const cvl::SaveReport save{.report = &m_report, .path = &file};
    m_library.require(function, &save);
}

// The report

void ProcessState::requireReport() const
{
    constexpr int noReport = -2;
    // The handle is 0 until the library has filled it during run(), so this also catches questions
    // asked before a job or after one that failed early.
    if (m_report == 0)
        throw CommandError{noReport, u"No Report generated"_s};
}

void ProcessState::writeStatistics(LineProtocol &protocol)
{
    requireReport();
    // Not const, because the library writes the counts into this block.
    cvl::ReportStats counts = m_library.sized(cvl::ReportStats{.report = &m_report});
    m_library.require("GetReportStatsForReport", &counts);
    protocol.writeStatistics(counts.warnings, counts.errors, counts.fixes);
}

void ProcessState::writeMessages(const char *function, LineProtocol &protocol)
{
    requireReport();
    const cvl::ReadMessages reading = m_library.sized(cvl::ReadMessages{.report = &m_report});
    m_library.require("BeginGetErrorsWarningsAndFixesFromReport", &reading);
    cvl::Int result = cvl::Success;
    // The number of messages is not asked for: the index rises until the library answers with
    // something other than Success.
    for (cvl::Int index = 0; result == cvl::Success; ++index)
        result = writeMessage(function, index, protocol);
    // Ends the reading before the result is checked, so that an error code does not leave it open.
    // A result from NoFurtherError to NoFurtherFix is the normal end of a list, and others go to
    // check().
    m_library.call("EndGetErrorsWarningsAndFixes", &reading);
    if (result < cvl::NoFurtherError || result > cvl::NoFurtherFix)
        m_library.check(result);
}

// The first call tells the length of the text, and the second fetches it.
cvl::Int ProcessState::writeMessage(const char *function, cvl::Int index, LineProtocol &protocol)
{
    cvl::TextBuffer length;
    cvl::Message message = m_library.sized(cvl::Message{.text = &length});
    const cvl::GetMessage request{.report = &m_report, .index = index, .message = &message};
    // The end of the list shows here, before anything is written, and the result returned stops
    // the caller's loop.
    if (const cvl::Int result = m_library.call(function, &request); result != cvl::Success)
        return result;
    constexpr cvl::Int step = 1024;
    // Rounds up to a multiple of 1024 that is greater than the length: 0 and 1023 give 1024, 1024
    // gives 2048, and 3000 gives 3072. A negative length counts as 0.
    CvlTextBuffer text((std::max(length.bytes, 0) / step + 1) * step);
    // The request points to this message, so changing the field here is enough to send the second
    // call to the real buffer.
    message.text = text.block();
    const cvl::Int result = m_library.call(function, &request);
    if (result == cvl::Success)
        protocol.writeMessage(QString::number(message.actionId), message.occurrences, text.text());
    return result;
}

// Settings

void ProcessState::setNumber(cvl::Setting setting, cvl::Int value)
{
    m_library.require("SetLongToSetting", &m_configuration, cvl::Int(setting), value);
}

void ProcessState::setText(cvl::Setting setting, const QString &text)
{
    const cvl::Text block{.text = wide(text)};
    m_library.require("SetStringToSetting", &m_configuration, cvl::Int(setting), &block);
}

// The style is AsSent for paths that come straight from the parameters, and Composed for those
// that a resolved name or the template folder gives.
void ProcessState::setPath(cvl::Setting setting, const QString &path, cvl::PathStyle style)
{
    const cvl::FilePath block{.path = wide(path), .style = style};
    m_library.require("SetFilePathToSetting", &m_configuration, cvl::Int(setting), &block);
}

} // namespace preflight
