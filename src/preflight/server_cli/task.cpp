/*
 * Turns a job's settings, or a question about installed profiles and action lists, into the XML
 * configuration for the command-line program. Both public functions go through writeCliConfig,
 * which writes the frame that tasks share and calls back for the parts that differ. The helpers
 * append to one stream writer, so the order of the calls is the order of the elements in the
 * result. Words from the parameters are translated to the program's words through small tables.
 * Nothing here touches the disk: the caller gets the bytes.
 */
#include "preflight/server_cli/task.h"

#include <QXmlStreamWriter>

using namespace Qt::StringLiterals;

namespace preflight {

namespace {

using Vocabulary = QMap<QString, QString>;

// An element that is open as long as this object lives.
class OpenElement
{
public:
    // The start tag is written here and the end tag in the destructor. Locals die in reverse
    // order, so nested objects close their elements from the inside out, on an early return too.
    OpenElement(QXmlStreamWriter &xml, const QString &name) : m_xml(xml) { xml.writeStartElement(name); }
    ~OpenElement() { m_xml.writeEndElement(); }
    // A copy would write the end tag a second time and close the parent element too early.
    Q_DISABLE_COPY(OpenElement)

private:
    QXmlStreamWriter &m_xml;
};

// Writes an element that holds one element for each name and text.
void writeGroup(QXmlStreamWriter &xml, const QString &group, const QList<std::pair<QString, QString>> &children)
{
    // The children come as a list of pairs and not as a map, because their order must be kept.
    const OpenElement element(xml, group);
    for (const auto &[name, text] : children)
        xml.writeTextElement(name, text);
}

QString truth(bool value)
{
    return value ? u"true"_s : u"false"_s;
}

using SectionWriter = std::function<void(QXmlStreamWriter &)>;

// `taskReportOptions` is called without a check and must hold a function; an empty std::function
// would throw. `work` may be empty, for tasks that consist of the report alone.
QByteArray writeCliConfig(const TaskPlaces &places, const SectionWriter &taskReportOptions, const SectionWriter &work)
{
    QByteArray bytes;
    QXmlStreamWriter xml(&bytes);
    xml.setAutoFormatting(true);
    xml.setAutoFormattingIndent(1);
    // There is no XML declaration. XML without one counts as UTF-8, which is what the writer puts
    // into a byte array.
    xml.writeStartElement("Configuration");
    xml.writeAttribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
    xml.writeAttribute("xsi:noNamespaceSchemaLocation", "VelmoraServerCLI.xsd");
    writeGroup(xml, "Versioning", {{"Version", "1"}, {"VersioningStrategy", "BestEffort"}});
    writeGroup(xml, "Initialize", {{"TempPath", places.folder}});
    xml.writeStartElement("TaskReport");
    xml.writeTextElement("TaskReportPath", places.taskReport);
    // Whatever this callback writes lands inside TaskReport, while `work` below writes beside it,
    // directly under Configuration.
    taskReportOptions(xml);
    xml.writeEndElement();
    if (work)
        work(xml);
    xml.writeEndElement();
    // Automatic formatting may put a line break before the first tag. Trimming makes the bytes
    // start with the root element, and exactly one line break ends them.
    return bytes.trimmed() + '\n';
}

void writeOutput(QXmlStreamWriter &xml, Parameters &parameters)
{
    // The element says "None", "Web" and "Size"; the program's own words are understood too.
    static const Vocabulary optimizations{
        {"None", "Disabled"}, {"Disabled", "Disabled"}, {"Web", "WebDownload"}, {"WebDownload", "WebDownload"}};
    // "Size" has no entry in the table and gets its word, "FileSize", from the last argument of
    // choice().
    const OpenElement output(xml, "OutputPDF");
    xml.writeTextElement("OutputPath", parameters.text("Output"));
    writeGroup(xml, "SaveOptions",
               {{"Optimization", parameters.choice("Optimization", optimizations, u"FileSize"_s)},
                {"PerformFullSave", truth(!parameters.flag("RemoveHistory"))}});
}

void writeReports(QXmlStreamWriter &xml, Parameters &parameters, const ProcessFiles &files)
{
    constexpr int generation = 9;
    const OpenElement reports(xml, "Reports");
    writeGroup(xml, "ReportXML", {{"ReportPath", files.xmlReport}});
    // The XML report is requested for every job, as the element above shows. The PDF report comes
    // in addition, unless the parameters ask for XML as the report itself.
    if (wantsXmlReport(parameters))
        return;
    const QString reportTemplate = reportTemplatesFolder(generation) + u"/ServerReport%1.prefs"_s.arg(reportStyleOf(parameters));
    writeGroup(xml, "ReportPDF", {{"ReportPath", parameters.text("Report")}, {"ReportTemplatePath", reportTemplate}});
}

void writeMutators(QXmlStreamWriter &xml, const ProcessFiles &files)
{
    // Checked before the element is opened, so that a job without profile and action lists has no
    // empty Mutators element. The profile goes first, then the lists in the order given.
    if (files.profile.isEmpty() && files.actionLists.isEmpty())
        return;
    const OpenElement mutators(xml, "Mutators");
    if (!files.profile.isEmpty())
        xml.writeTextElement("PreflightProfile", files.profile);
    for (const QString &list : files.actionLists)
        xml.writeTextElement("ActionList", list);
}

void writeVarnet(QXmlStreamWriter &xml, Parameters &parameters)
{
    static const Vocabulary actions{{"Stop", "MakeUnvarnet"}, {"Start", "MakeVarnet"}};
    const OpenElement varnet(xml, "VarnetPDF");
    // "Start" gives MakeVarnet and "Stop" gives MakeUnvarnet; the status is otherwise left as it
    // is.
    xml.writeTextElement("VarnetPDFAction", parameters.choice("Varnet", actions, u"KeepStatusUnchanged"_s));
    xml.writeTextElement("KeepOriginalProfile", truth(false));
    // Company and e-mail address hang on the user name: without a name they are left out, even if
    // they are set.
    if (const QString user = parameters.text("UserName"); !user.isEmpty()) {
        writeGroup(xml, "UserInfo",
                   {{"Name", user}, {"Company", parameters.text("CompanyName")}, {"Email", parameters.text("EmailAddress")}});
    }
    xml.writeTextElement("SessionComment", "Processed by Corvane Tidewell");
}

// The parameters of the second set have the suffix "2".
void writeColourSet(QXmlStreamWriter &xml, const QString &name, const QString &suffix, Parameters &parameters,
                    const IccProfiles &profiles)
{
    static const Vocabulary intents{{"RelativeColorimetric", "Relative"},
                                    {"AbsoluteColorimetric", "Absolute"},
                                    {"Saturation", "Saturation"},
                                    {"Perceptual", "Perceptual"}};
    static const Vocabulary engines{{"LittleCMS", "LittleCMS"}, {"Adobe", "AdobeCMM"}};
    const OpenElement set(xml, name);
    xml.writeTextElement("Enabled", truth(true));
    // The suffix is added to the parameter's name and not to the element's. With "2" this reads
    // "RenderingIntent2" but still writes RenderingIntent.
    xml.writeTextElement("RenderingIntent", parameters.choice("RenderingIntent" + suffix, intents, u"ObjectDefined"_s));
    for (const QString &side : {u"Source"_s, u"Target"_s}) {
        xml.writeStartElement(side + "ICCProfiles");
        // Parameter names are put together from space, side and suffix: "Gray", "Source" and "2"
        // give "IccGraySource2". Four spaces on two sides make eight profiles for each set.
        for (const QString &space : {u"Gray"_s, u"RGB"_s, u"CMYK"_s, u"Lab"_s})
            xml.writeTextElement(space, profiles.resolve(parameters.text("Icc" + space + side + suffix)));
        // Closed by hand, because the next element belongs beside the profiles and not among them.
        xml.writeEndElement();
        xml.writeTextElement(side + "OutputIntentOverridesICCProfiles",
                             truth(parameters.flag("OutIntOverrides" + side + suffix)));
    }
    xml.writeTextElement("CMMEngine", parameters.choice("CmmEngine" + suffix, engines, u"SystemCMM"_s));
}

void writeColourManagement(QXmlStreamWriter &xml, Parameters &parameters, const IccProfiles &profiles)
{
    if (!parameters.flag("ColorManaged"))
        return;
    const OpenElement management(xml, "ColorManagement");
    const QString otherObjects = parameters.text("OtherColorMgmt");
    // "Same" writes one set for all objects. "Different" writes Images from the plain parameters
    // and OtherObjects from those with the suffix "2". "Off" writes Images alone. Any other word
    // leaves ColorManagement without a set.
    if (otherObjects == "Same"_L1)
        writeColourSet(xml, "AllObjects", {}, parameters, profiles);
    if (otherObjects == "Different"_L1 || otherObjects == "Off"_L1)
        writeColourSet(xml, "Images", {}, parameters, profiles);
    if (otherObjects == "Different"_L1)
        writeColourSet(xml, "OtherObjects", "2", parameters, profiles);
}

} // namespace

QByteArray queryTask(const TaskPlaces &places, MutatorKind kind)
{
    const QString database = kind == MutatorKind::Profile ? u"ProfileDB"_s : u"ActionDB"_s;
    // The questions are options of the task report, so they go in as the first callback, and there
    // is no work. Default and local databases are asked separately, so the answer has two groups.
    const SectionWriter queries = [&](QXmlStreamWriter &xml) {
        writeGroup(xml, "QueryDefault" + database, {{"MutatorInfoOptions", "Name"}});
        writeGroup(xml, "QueryLocal" + database, {{"MutatorInfoOptions", "Name"}});
    };
    return writeCliConfig(places, queries, {});
}

QByteArray processTask(const TaskPlaces &places, Parameters &parameters, const ProcessFiles &files, const IccProfiles &profiles)
{
    static const Vocabulary units{
        {"Picas", "Pica"}, {"Inches", "Inch"}, {"Centimeters", "Centimeter"}, {"Millimeters", "Millimeter"}};
    const SectionWriter logging = [](QXmlStreamWriter &xml) {
        xml.writeTextElement("LogProcessResults", truth(true));
        xml.writeTextElement("LogErrors", truth(true));
    };
    // The lambda borrows the arguments by reference. That holds because writeCliConfig calls it
    // before it returns and doesn't keep it.
    return writeCliConfig(places, logging, [&](QXmlStreamWriter &xml) {
        const OpenElement process(xml, "Process");
        writeGroup(xml, "InputPDF", {{"InputPath", parameters.text("Input")}});
        writeOutput(xml, parameters);
        writeReports(xml, parameters, files);
        writeMutators(xml, files);
        writeVarnet(xml, parameters);
        writeColourManagement(xml, parameters, profiles);
        // Without a folder the whole Fonts element is left out, rather than written with an empty
        // path.
        if (const QString fonts = parameters.text("FontFolder"); !fonts.isEmpty())
            writeGroup(xml, "Fonts", {{"AdditionalFolder", fonts}});
        xml.writeTextElement("Language", languageCodeOf(parameters));
        xml.writeTextElement("MeasurementUnit", parameters.choice("Units", units, u"Point"_s));
    });
}

} // namespace preflight
