/*
 * Holds the tables that turn elements of older flows into present ones, and the functions for what
 * a plain change of names can't carry over. findType gives the rule for an old type: its new type,
 * the fields to rename and, for some types, functions that finish the new element and its
 * connections. Those functions read the old object and write to the new one through set. The
 * tables are built at start-up and not changed afterwards, so static initialization in other
 * places can't rely on them.
 */
#include "corekit/flow/conversion_tables.h"

#include "corekit/log/log_message.h"
#include "corekit/values/value_document.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"

#include <QRegularExpression>
#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace conversion {

namespace {

// Writes to a field only if the object has it; a missing one is passed over, not created. Without
// an editor, the field keeps the one it has.
void set(const FlowObject &object, const char *field, const QString &value, const char *editor = nullptr)
{
    FlowObjectField target = object.getField(field);
    if (target.isNull())
        return;
    target.setValue(value);
    if (editor)
        target.setProperty(XMLKey::SUBTYPE, editor);
}

QString correctLanguage(const QString &language)
{
    return language == "Svedish" ? u"Swedish"_s : language;
}

// The long text report becomes the text report with problem details switched on. For a PDF layer
// report, the integrated profile picks a single switch: FONTNAMES sets SeparateFonts to "Yes".
void finishInspector(const FlowObject &old, const FlowObject &made)
{
    const QString report = old.getFieldAsString(XMLKey::REPORTTYPE);
    if (report == "Text - long") {
        set(made, "ReportType", "Text");
        set(made, "IncludeProblemDetails", "Yes");
    }
    static const QMap<QString, const char *> layers{
        {"FONTNAMES", "SeparateFonts"}, {"ICCNAMES", "SeparateICCProfiles"}, {"SPOTNAMES", "SeparateSpotColors"}};
    // Null for a profile outside the map, and then no switch is set.
    const char *layer = layers.value(old.getFieldAsString(XMLKey::INTEGRATEDPROFILE));
    if (report == "PDF layer" && layer && old.getFieldAsString(XMLKey::PDFLAYERPROFILE).startsWith("Integrated"))
        set(made, layer, "Yes");
}

void finishJobAssembler(const FlowObject &old, const FlowObject &made)
{
    const QString everyFiles = old.getFieldAsString(XMLKey::COMPLETEJOBFILENUMBER);
    const QString every = old.getFieldAsString(XMLKey::COMPLETEJOBINTERVAL);
    const bool merges = old.getFieldAsBool(XMLKey::MERGEJOBSBYFILENAMES);
    // Only the branch for arbitrary files takes over the two numbers. Merging by names with 5
    // files stated would drop the 5, so this is logged. An empty number differs from "0" and is
    // logged as well.
    if (old.getFieldAsString(XMLKey::JOBCOMPLETE) != "No" || (merges && (everyFiles != "0" || every != "0")))
        log_assert("Object fields cannot be fully converted: " + old.getName(), "conversion::finishJobAssembler");
    set(made, "scheme", merges ? "Numbers in filename" : "Arbitrary files");
    if (merges) {
        set(made, "numberIndexForTotal", "Automatic", "automatic");
        set(made, "numberIndexForSerial", "Automatic", "automatic");
    } else {
        set(made, "everyNFiles", everyFiles);
        set(made, "everyNMinutes", every);
    }
}

// A semicolon or line end between two statements, not one inside a text.
QString lastStatement(const QString &script)
{
    // A separator counts only if an even number of double quotes follows it up to the end. In a =
    // "x;y"; b one quote follows the first semicolon, which therefore stays, and none follows the
    // second, which splits.
    static const QRegularExpression end("[\\n;]+(?=(?:[^\"]*\"[^\"]*\")*[^\"]*$)");
    const QStringList statements = script.split(end, Qt::SkipEmptyParts);
    return statements.isEmpty() ? QString() : statements.last().trimmed();
}

// The old priority was a script whose last statement gave it; small numbers came first then, large ones do now.
void finishPriorityQueue(const FlowObject &old, const FlowObject &made)
{
    const QString script = XMLValueProcessor(old.getFieldAsString(XMLKey::PRIORITY)).values().value(0);
    // The minus turns the order round: 1 and 5 become -1 and -5, so that 1 is the larger. The
    // brackets make it hold for the whole statement, as in -(a - b).
    const QStringList values{"-(" + lastStatement(script) + ')'};
    set(made, "jobPriority", XMLValueProcessor::generateXMLValue("scriptexp", values), "scriptexp");
}

// Takes no value from the old object: each connection gets the same limit of one file.
void connectPriorityQueue(const FlowObject &, const FlowObject &made, int)
{
    set(made, "folderConstraint", "Yes");
    set(made, "maximumFileCount", "1");
}

void finishFileBalancer(const FlowObject &, const FlowObject &made)
{
    set(made, "outputOrder", "Random");
}

// Turns the old priority round: with 5 as the highest, 1 becomes 4 and 5 becomes 0. No result is
// negative as long as highestPriority really is the highest.
void connectFileBalancer(const FlowObject &old, const FlowObject &made, int highestPriority)
{
    const auto was = [&](const char *field) { return old.getFieldAsString(field); };
    set(made, "connectionPriority", QString::number(highestPriority - old.getFieldAsInt(XMLKey::PRIORITY)));
    // One limit is enough to switch the constraint on. Both are then copied, so the other arrives
    // as it was, for instance as 0.
    const bool isLimited = old.getFieldAsInt(XMLKey::MAXFILECOUNT) != 0 || old.getFieldAsInt(XMLKey::MAXFOLDERSIZE) != 0;
    set(made, "folderConstraint", isLimited ? "Yes" : "No");
    if (isLimited) {
        set(made, "maximumFileCount", was("MaxFileCount"));
        set(made, "maximumFolderSize", was("MaxFolderSize"));
        // An empty alternate folder becomes the default one; otherwise the old editor goes along
        // with the value. The bytes from toUtf8 live until the call has returned, which is long
        // enough for the pointer that set takes.
        if (was("AlternateFolder").isEmpty())
            set(made, "targetFolder", "Default", "default");
        else
            set(made, "targetFolder", was("AlternateFolder"), old.getField(XMLKey::ALTERNATEFOLDER).getSubType().toUtf8());
    }
    // A single bound makes a window; the other is then copied as empty text.
    const bool hasWindow = !was("AllowFrom").isEmpty() || !was("AllowTo").isEmpty();
    set(made, "timeOfDayWindow", hasWindow ? "Yes" : "No");
    if (hasWindow) {
        set(made, "allowFrom", was("AllowFrom"));
        set(made, "allowTo", was("AllowTo"));
    }
}

// Both fields keep their names, so only an empty one needs work: it stays empty but gets the
// editor "none".
void finishVelmora(const FlowObject &old, const FlowObject &made)
{
    for (const char *field : {"PDFprofile", "ActionList"})
        if (old.getFieldAsString(field).isEmpty())
            set(made, field, {}, "none");
}

// PriorityQueue and FileBalancer both become "Hold job" and differ only in their functions. In the
// rule for Rename, the digit at the end of a new field ties it to its action: ReplaceExt fills
// newExtension2 and brings action2 with it. A new entry needs an old type of its own, since
// findType stops at the first match.
const TypeRule types[] = {
    {"PDFInspektor", "callas~pdfInspektor", {{"ReportLanguage", "ReportLanguage", {}, correctLanguage}}, finishInspector},
    {"PDFCorrect", "callas~pdfCorrect", {{"CorrectionProfile", "CorrectionConfig"}}},
    {"PDFColorConvert",
     "callas~pdfColorConvert",
     {{"DestinationSettings", "DestConfig"}, {"SourceSettings", "SourceConfig"}, {"SpotcolorSettings", "SpotConfig"}}},
    {"JobAssembler",
     "Assemble job",
     {{"JobFolderName", "jobFolderName"}, {"SubfolderLevels", "subfolderLevels"}, {"StripUnikName", "stripUniqueName"}},
     finishJobAssembler},
    {"PriorityQueue", "Hold job", {}, finishPriorityQueue, connectPriorityQueue},
    {"FileBalancer", "Hold job", {}, finishFileBalancer, connectFileBalancer},
    {"Rename",
     "Rename job",
     {{"ReplaceBody", "replaceBy1", {{"action1", "Replace"}, {"actOn1", "Filename proper"}}},
      {"ReplaceExt", "newExtension2", {{"action2", "Replace extension"}}},
      {"ReplaceFull", "replaceBy3", {{"action3", "Replace"}, {"actOn3", "Complete filename"}}},
      {"AddPrefix", "prefix4", {{"action4", "Add prefix"}}},
      {"AddSuffix", "suffix5", {{"action5", "Add suffix"}, {"actOn5", "Filename proper"}}}}},
    {"VelmoraServer", "Corvane~Velmora Server", {}, finishVelmora},
};

// No new name is itself a key, so one lookup is enough. To keep it so when a plug-in is renamed
// again, its older entries have to get the newest name too.
const QMap<QString, QString> renamedTypes{
    {"callas~pdfaPilot Converter", "callas~pdfaPilot"},
    {"jPDFPrint", "Qoppa jPDFPrint"},
    {"jPDFSecure", "Qoppa jPDFSecure"},
    {"jPDFImages", "Qoppa jPDFImages"},
    {"DevZeroG~PrintSure", "Adstream~PrintSure"},
    {"PerfectProof~ProofMaster", "ProofMaster"},
};

// Compared as a whole and with case. The editors that the functions above set, such as "scriptexp"
// and "automatic", have to stand here too if isKnownEditor is to accept them.
const QSet<QString> editors{"accountsdef",
                            "all",
                            "allfiles",
                            "allfolders",
                            "allother",
                            "allotherfiles",
                            "allotherfolders",
                            "askplugin",
                            "askplugin2",
                            "automanaged",
                            "automatic",
                            "choosedir",
                            "choosefile",
                            "external",
                            "choosefolder",
                            "conditionwithvar",
                            "datamodel",
                            "description",
                            "einfoedit",
                            "filetype",
                            "hidden",
                            "hide",
                            "inline",
                            "jobname",
                            "mapeinfoedit",
                            "metadatafieldsedit",
                            "metadatafieldsread",
                            "scriptermetadatafieldsedit",
                            "globaldatafieldsedit",
                            "userdatafieldsedit",
                            "no",
                            "nofiles",
                            "nofolders",
                            "nobool",
                            "none",
                            "passwdef",
                            "patterns",
                            "filepatterns",
                            "folderpatterns",
                            "popup",
                            "regexp",
                            "scriptexp",
                            "stringlist",
                            "systemdata",
                            "mltextwithvar",
                            "sltextwithvar",
                            "types",
                            "userdata",
                            "printsettings",
                            "default"};

} // namespace

// Null for a type without a rule. The pointer leads into the static table, so the caller may keep
// it but must not delete it.
const TypeRule *findType(const QString &oldType)
{
    const auto found =
        std::find_if(std::begin(types), std::end(types), [&](const TypeRule &rule) { return rule.oldType == oldType; });
    return found == std::end(types) ? nullptr : found;
}

QString renamedType(const QString &type)
{
    return renamedTypes.value(type);
}

bool isKnownEditor(const QString &id)
{
    return editors.contains(id);
}

} // namespace conversion
