// The oldest interface. A report is a file that holds the path of the input.
#include "call_log.h"
#include "preflight/oldest_library/api.h"

using namespace preflight::oldest;

namespace {

// The name functions index these lists directly, so a caller must stay below the count: 0 and 1
// for profiles, 0 for actions.
const QStringList profileNames{"Newspaper", "Sheetfed"};
const QStringList actionNames{"Add bleed"};

// A handle is a text: the path of the input.
const QString &inputOf(const Handle *handle)
{
    // The handle's value is a pointer to a QString on the heap. The functions that open or process
    // create it, and closeHandle() deletes it.
    return *static_cast<QString *>(*handle);
}

// Logs 1 for a handle that was set and 0 for a null one, which delete accepts. The caller's
// variable keeps its old value, so it must not be used again.
Int closeHandle(const char *function, const Close *request)
{
    delete static_cast<QString *>(*request->handle);
    return note(function, request->size, Int(*request->handle != nullptr));
}

// Like the real library, it counts the capacity in characters.
Int giveText(const QString &text, char16_t *buffer, Int capacity)
{
    // Leaves room for the terminating null, which utf16() supplies and the copy below includes.
    // With a capacity of 5, "Thin line" becomes "Thin" and five units are copied. The capacity
    // must be at least 1.
    const QString fitting = text.left(capacity - 1);
    std::memcpy(buffer, fitting.utf16(), size_t(fitting.size() + 1) * sizeof(char16_t));
    return Success;
}

Int giveCount(const QStringList &names, Int *count)
{
    *count = Int(names.size());
    return Success;
}

} // namespace

// FUNCTION(GetFix) defines CorvaneVelmoraLibrary_GetFix. The C linkage keeps that name unmangled,
// so it can be looked up in the loaded library by name.
#define FUNCTION(name) extern "C" Int CorvaneVelmoraLibrary_##name

// clang-format off
FUNCTION(InitializeEx)(const Initialize *) { return note("InitializeEx"); }
FUNCTION(SetLanguageCode)(const char16_t *code, Int coding) { return note("SetLanguageCode", code, coding); }
FUNCTION(SetUnitCode)(Int code) { return note("SetUnitCode", code); }
FUNCTION(SetProfileNone)() { return note("SetProfileNone"); }
FUNCTION(SetActionNone)() { return note("SetActionNone"); }
FUNCTION(SetProfileFromFile)(const char16_t *path, Int index, Int coding) { return note("SetProfile", path, index, coding); }
FUNCTION(SetActionFromFile)(const char16_t *path, Int index, Int coding) { return note("SetAction", path, index, coding); }
// The path is ignored here and in the next three functions: whatever the file, the names are the
// same.
FUNCTION(GetProfileCount)(const char16_t *, Int *count, Int) { return giveCount(profileNames, count); }
FUNCTION(GetActionCount)(const char16_t *, Int *count, Int) { return giveCount(actionNames, count); }
FUNCTION(GetProfileName)(const char16_t *, Int i, char16_t *name, Int *size, Int) { return giveText(profileNames[i], name, *size); }
FUNCTION(GetActionName)(const char16_t *, Int i, char16_t *name, Int *size, Int) { return giveText(actionNames[i], name, *size); }
FUNCTION(SetColorManagementStatus)(Int status) { return note("SetColorManagementStatus", status); }
FUNCTION(SetVarnetWFParams)(const Workflow *record) { return note("SetVarnetWFParams", record->size, record->history); }
FUNCTION(SetVarnetWFDefaultParams)() { return note("SetVarnetWFDefaultParams"); }
FUNCTION(StopVarnetWF)() { return note("StopVarnetWF"); }
FUNCTION(SetAdditionalProcessInfo)(const AdditionalInfo *record) { return note("AdditionalInfo", record->size, record->fixed[0]); }
FUNCTION(ClosePDFDocument)(const Close *request) { return closeHandle("ClosePDFDocument", request); }
FUNCTION(CloseReportDocument)(const Close *request) { return closeHandle("CloseReportDocument", request); }
FUNCTION(BeginGetErrorsWarningsAndFixesFromReport)(Handle *) { return note("Begin"); }
FUNCTION(EndGetErrorsWarningsAndFixes)(Handle *) { return note("End"); }
FUNCTION(GetError)(const GetResult *) { return NoFurtherError; }
FUNCTION(GetFix)(const GetResult *) { return NoFurtherFix; }
// clang-format on

FUNCTION(GetErrorString)(GetErrorString *request)
{
    // qstrncpy() cuts the text to the capacity and ends it with a null.
    qstrncpy(request->buffer, "Cannot open: not a PDF", size_t(request->capacity));
    return request->size == 28 && request->code == cannotOpen ? Success : 1;
}

FUNCTION(SetVarnetUserInfo)(const UserInfo *record)
{
    return note("SetVarnetUserInfo", record->size, record->userName, record->companyName, record->emailAddress);
}

FUNCTION(SetICCProfiles)(const IccProfiles *record)
{
    QStringList paths;
    // A null entry appears as "null", so the places of the others can still be told from the log.
    for (const char16_t *path : record->paths)
        paths.append(textOf(path));
    return note("SetICCProfiles", record->size, paths.join(' '));
}

FUNCTION(OpenPDFDocument)(const OpenDocument *request)
{
    const QString path = textOf(request->file->path);
    // Logged before the check, so a refused input is recorded too. Only an accepted one gets a
    // handle, which ClosePDFDocument must release.
    note("OpenPDFDocument", request->size, request->file->size, path);
    if (QFileInfo(path).fileName().contains("broken"))
        return cannotOpen;
    *request->document = new QString(path);
    return Success;
}

FUNCTION(ProcessEx)(const Process *request)
{
    QFile::copy(inputOf(request->input), textOf(request->outputFile->path));
    // The report file carries the input's path, from which OpenReportDocument later makes a handle
    // that knows the warnings. The two handles made below hold empty texts, so the report handle
    // from here yields none, yet both have to be closed.
    writeText(textOf(request->reportFile->path), inputOf(request->input));
    *request->output = new QString;
    *request->report = new QString;
    return note("ProcessEx", request->size, request->outputFile->path, request->reportFile->path, request->options->limit,
                request->furtherOptions->size);
}

FUNCTION(OpenReportDocument)(const OpenReport *request)
{
    // An empty or unreadable report file leaves the caller's handle as it was, and the call still
    // returns the result for success.
    if (const QString input = readText(textOf(request->file->path)); !input.isEmpty())
        *request->report = new QString(input);
    return note("OpenReportDocument", request->size);
}

FUNCTION(GetReportStatsForReport)(ReportCounts *counts)
{
    // The count follows from the name of the input whose path the handle holds, so it agrees with
    // what GetWarning lists.
    counts->warnings = Int(warningsFor(inputOf(counts->report)).size());
    return note("Stats", counts->size);
}

FUNCTION(GetWarning)(const GetResult *request)
{
    const QStringList warnings = warningsFor(inputOf(request->report));
    // Index 0 is the first warning, and an index equal to their number ends the list. note()
    // returns 0, so the sum is NoFurtherWarning.
    if (request->index == warnings.size())
        return note("GetWarning", request->size, request->item->size) + NoFurtherWarning;
    request->item->actionId = 5;
    request->item->occurrences = request->index + 1;
    return giveText(warnings[request->index], request->item->buffer, request->item->capacity);
}
