/*
 * Serves the preflight commands by calling the library's functions with blocks of arguments. The
 * constructor ties the commands to methods, startUp() loads the library, and processing or listing
 * profiles and actions initialises it on first use. process() stores the settings in the library
 * one after another and then runs the file. The statistics and messages come from the report file
 * named by "Report", which is opened anew for each such command.
 */
#include "preflight/oldest_library/oldest_helper.h"

#include <QScopeGuard>

#include <array>

using namespace Qt::StringLiterals;

namespace preflight {

using oldest::Handle;
using oldest::Int;

// The library may take the announced size for a number of characters, so a buffer has twice that many bytes, and a closing zero
// beyond them.
using WideBuffer = std::array<char16_t, oldest::bufferSize + 1>;
using Utf8Buffer = std::array<char, 2 * oldest::bufferSize + 1>;

// A null with a type. EngineLibrary::call() makes the function's type from its arguments, and a
// bare nullptr would give a parameter of type std::nullptr_t instead of a pointer to text.
static constexpr const char16_t *noPath = nullptr;

// The library puts the prefix before each name, so "InitializeEx" is looked up as
// "CorvaneVelmoraLibrary_InitializeEx". The commands capture this object, so it has to live until
// the protocol has run its last command.
OldestHelper::OldestHelper(LineProtocol &protocol)
    : m_protocol(protocol), m_parameters(protocol.parameters()), m_folder(u"VelmoraHelper"_s), m_library("CorvaneVelmoraLibrary_")
{
    protocol.addCommand(u"Process"_s, [this] { process(); });
    // Accepted but without effect: processFile() has closed its handles by the time "Process"
    // returns.
    protocol.addCommand(u"FinalizeProcess"_s, [] {});
    protocol.addListCommand(u"GetStats"_s, [this] { writeStatistics(); });
    protocol.addListCommand(u"ListErrors"_s, [this] { listMessages("GetError"); });
    protocol.addListCommand(u"ListWarnings"_s, [this] { listMessages("GetWarning"); });
    protocol.addListCommand(u"ListFixes"_s, [this] { listMessages("GetFix"); });
    protocol.addListCommand(u"ListProfiles"_s, [this] { listMutators(MutatorKind::Profile); });
    protocol.addListCommand(u"ListActions"_s, [this] { listMutators(MutatorKind::ActionList); });
    m_iccProfiles.addListCommands(protocol);
}

void OldestHelper::startUp()
{
    m_folder.make();
    const QString folder = requireEngineFolder(EngineRecord::Older);
    // Comes before the loading, so that the installed ICC profiles have been scanned even when
    // load() throws.
    m_iccProfiles.scanInstalled(folder);
    m_library.load(folder, u"CorvaneVelmoraLibraryAA"_s);
}

void OldestHelper::ensureInitialised()
{
    if (m_isInitialised)
        return;
    const oldest::Initialize record{.temporaryFolder = wide(m_folder.path())};
    require("InitializeEx", &record);
    // Set only after success; a failed initialisation throws above and is tried again at the next
    // command that needs it.
    m_isInitialised = true;
}

void OldestHelper::check(Int result)
{
    if (result == oldest::Success)
        return;
    Utf8Buffer text{};
    oldest::GetErrorString request{.code = result, .buffer = text.data()};
    // Uses call() and not require(), which would come back here on failure. When the library is
    // not loaded, result is 9999, this call gives 9999 too, and the general text is thrown with
    // that code.
    const bool hasText = m_library.call("GetErrorString", &request) == oldest::Success;
    throw CommandError{result, hasText ? QString::fromUtf8(text.data()) : u"Corvane Library Error"_s};
}

// The result is dropped because this runs in scope guards, also while an exception is on its way,
// when a second throw would end the program. The handle comes by reference so that the library
// gets the address of the caller's variable.
void OldestHelper::close(const char *function, Handle &handle)
{
    const oldest::Close request{.handle = &handle};
    m_library.call(function, &request);
}

// Process

void OldestHelper::process()
{
    ensureInitialised();
    const QString language = languageCodeOf(m_parameters);
    require("SetLanguageCode", wide(language), oldest::encoding);
    require("SetUnitCode", Int(unitCodeOf(m_parameters)));
    const Reference profile = Reference::parse(m_parameters.text(u"Profile"_s));
    // The settings stay in the library between jobs, so a job without a profile has to say so, or
    // the one before could still hold. The same goes for the action lists, which are cleared
    // before the new ones are set.
    if (profile.kind == Reference::None)
        require("SetProfileNone");
    else
        setMutator(MutatorKind::Profile, profile);
    require("SetActionNone");
    for (const Reference &list : actionListsOf(m_parameters))
        setMutator(MutatorKind::ActionList, list);
    configureVarnet();
    configureColours();
    const oldest::AdditionalInfo additionalInfo;
    require("SetAdditionalProcessInfo", &additionalInfo);
    processFile();
}

// One function serves both kinds of reference: a path goes with index 0, while a name goes as no
// path and the index that findMutator() finds in the library's own collection.
void OldestHelper::setMutator(MutatorKind kind, const Reference &reference)
{
    const char *function = kind == MutatorKind::Profile ? "SetProfileFromFile" : "SetActionFromFile";
    if (reference.kind == Reference::Path)
        require(function, wide(reference.text), Int(0), oldest::encoding);
    else
        require(function, noPath, findMutator(kind, reference.text), oldest::encoding);
}

void OldestHelper::configureVarnet()
{
    const QString user = m_parameters.text(u"UserName"_s);
    const QString company = m_parameters.text(u"CompanyName"_s);
    const QString address = m_parameters.text(u"EmailAddress"_s);
    const oldest::UserInfo info{.userName = wide(user), .companyName = wide(company), .emailAddress = wide(address)};
    require("SetVarnetUserInfo", &info);

    const QString varnet = m_parameters.text(u"Varnet"_s);
    // Used for "Start" alone, so the history setting has no effect with the other values. Anything
    // but "Stop" and "Start", an empty text included, takes the default parameters.
    const oldest::Workflow workflow{.history = historyCodeOf(m_parameters)};
    if (varnet == "Stop"_L1)
        require("StopVarnetWF");
    else if (varnet == "Start"_L1)
        require("SetVarnetWFParams", &workflow);
    else
        require("SetVarnetWFDefaultParams");
}

void OldestHelper::configureColours()
{
    // The loops give the order that the record's array expects, source before target within each
    // space. "IccGraySource" lands at 0, "IccGrayTarget" at 1 and "IccCMYKTarget" at 2 * 2 + 1 =
    // 5.
    QStringList paths;
    for (const QString &space : {u"IccGray"_s, u"IccRGB"_s, u"IccCMYK"_s, u"IccLab"_s}) {
        for (const QString &side : {u"Source"_s, u"Target"_s})
            paths.append(m_iccProfiles.resolve(m_parameters.text(space + side)));
    }
    oldest::IccProfiles record;
    // The record only points into the strings of the list, so the list must stay unchanged until
    // the call below is over.
    for (qsizetype i = 0; i < paths.size(); ++i)
        record.paths[i] = paths.at(i).isEmpty() ? noPath : wide(paths.at(i));
    // The block is filled step by step and so cannot be const itself; as_const gives the call the
    // type of a pointer to a block that is only read.
    require("SetICCProfiles", &std::as_const(record));
    // Without the cast the argument would be a bool, and the function would be called through a
    // type with a bool parameter.
    require("SetColorManagementStatus", Int(m_parameters.flag(u"ColorManaged"_s)));
}

void OldestHelper::processFile()
{
    const QString inputPath = m_parameters.text(u"Input"_s);
    const QString outputPath = m_parameters.text(u"Output"_s);
    const QString reportPath = m_parameters.text(u"Report"_s);
    const oldest::FileReference inputFile{.path = wide(inputPath)};
    const oldest::FileReference outputFile{.path = wide(outputPath)};
    const oldest::FileReference reportFile{.path = wide(reportPath)};
    Handle input = nullptr;
    Handle output = nullptr;
    Handle report = nullptr;
    // Runs on return and on an exception alike. The handles are declared before it, since it
    // refers to them and they have to outlive it. The report and the output are closed only if the
    // library has filled them, and the input goes last.
    const auto closeAll = qScopeGuard([&] {
        if (output)
            close("ClosePDFDocument", output);
        if (report)
            close("CloseReportDocument", report);
        close("ClosePDFDocument", input);
    });
    const oldest::OpenDocument open{.file = &inputFile, .document = &input};
    require("OpenPDFDocument", &open);
    const oldest::ProcessOptions options;
    const oldest::FurtherOptions furtherOptions;
    const oldest::Process request{.input = &input,
                                  .reportFile = &reportFile,
                                  .report = &report,
                                  .outputFile = &outputFile,
                                  .output = &output,
                                  .options = &options,
                                  .furtherOptions = &furtherOptions};
    require("ProcessEx", &request);
}

// Profiles and action lists. The first argument is no path, which stands for the library's own collection.

void OldestHelper::listMutators(MutatorKind kind)
{
    // A list can be asked for before the first job, so initialisation cannot be left to process().
    ensureInitialised();
    const Int count = mutatorCount(kind);
    for (Int index = 0; index < count; ++index)
        m_protocol.writeLine(listKeyOf(kind) + mutatorName(kind, index));
}

Int OldestHelper::mutatorCount(MutatorKind kind)
{
    Int count = 0;
    require(kind == MutatorKind::Profile ? "GetProfileCount" : "GetActionCount", noPath, &count, oldest::encoding);
    return count;
}

QString OldestHelper::mutatorName(MutatorKind kind, Int index)
{
    const char *function = kind == MutatorKind::Profile ? "GetProfileName" : "GetActionName";
    // Starts as all zeros, because the text is read below up to the first zero.
    WideBuffer name{};
    // Passed by address, so each call gets a variable of its own that starts at the full size.
    Int capacity = oldest::bufferSize;
    require(function, noPath, index, name.data(), &capacity, oldest::encoding);
    return QStringView(name.data()).toString();
}

// An unknown name has the index -1, about which the library then complains.
Int OldestHelper::findMutator(MutatorKind kind, const QString &name)
{
    const Int count = mutatorCount(kind);
    for (Int index = 0; index < count; ++index) {
        // The comparison is exact, upper and lower case included, and the first of several equal
        // names wins. Each step costs a call to the library.
        if (mutatorName(kind, index) == name)
            return index;
    }
    return -1;
}

// The report

Handle OldestHelper::openReport()
{
    constexpr int noReport = -1;
    const QString path = m_parameters.text(u"Report"_s);
    const oldest::FileReference file{.path = wide(path)};
    Handle report = nullptr;
    const oldest::OpenReport request{.file = &file, .report = &report};
    require("OpenReportDocument", &request);
    // A call that succeeds but leaves the handle null is an error as well, with a code of its own.
    // On success the caller has to close the handle.
    if (!report)
        throw CommandError{noReport, u"Could not open report"_s};
    return report;
}

void OldestHelper::writeStatistics()
{
    Handle report = openReport();
    const auto closeReport = qScopeGuard([&] { close("CloseReportDocument", report); });
    oldest::ReportCounts counts{.report = &report};
    require("GetReportStatsForReport", &counts);
    // The warnings go first here, although the block holds the errors first.
    m_protocol.writeStatistics(counts.warnings, counts.errors, counts.fixes);
}

void OldestHelper::listMessages(const char *function)
{
    Handle report = openReport();
    const auto closeReport = qScopeGuard([&] { close("CloseReportDocument", report); });
    require("BeginGetErrorsWarningsAndFixesFromReport", &report);
    Int result = oldest::Success;
    for (Int index = 0; result == oldest::Success; ++index) {
        // Buffer and item are new in each turn, so that nothing of a longer text before can
        // remain.
        WideBuffer text{};
        oldest::ResultItem item{.buffer = text.data()};
        const oldest::GetResult request{.report = &report, .item = &item, .index = index};
        result = m_library.call(function, &request);
        if (result == oldest::Success)
            m_protocol.writeMessage(QString::number(item.actionId), item.occurrences, QStringView(text.data()).toString());
    }
    // Ends the reading before check() can throw; the guard closes the report after that. Results
    // 7055 to 7057 are the normal end of a list, while 9999, for a function that the library
    // lacks, is thrown.
    m_library.call("EndGetErrorsWarningsAndFixes", &report);
    if (result < oldest::NoFurtherError || result > oldest::NoFurtherFix)
        check(result);
}

} // namespace preflight
