// Writes the flows that the wizard offers under "Import sample flows". All their folders are auto-managed, so those without
// servers run as they are. docs/everyday-jobs.md explains the others. The build calls it with the folder for the packages and the
// definition of PDF Creator.
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "corekit/xml/xml_node.h"
#include "designer/wizard/flow_builder.h"
#include "designer/wizard/flow_package.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCoreApplication>
#include <QDir>

using namespace Qt::StringLiterals;
using Pictora::FlowBuilder;
using ZECore::FlowObject, ZECore::XMLKey, ZECore::XMLValues;

namespace {

// Rows are half as high as an element needs, so a source can stand level with the middle of its
// branches: two targets take rows 0 and 2, and their source takes row 1.
constexpr int margin = 100;
constexpr int columnStep = 175;
constexpr int rowStep = 50;

// Turns grid cells into canvas positions. Column 1, row 2 gives x = 100 + 1 * 175 = 275 and y =
// 100 + 2 * 50 = 200.
QPoint place(int column, int row)
{
    return {margin + column * columnStep, margin + row * rowStep};
}

// Sets no path, only the name and what to do with a second file of the same name: it gets a
// version number instead of replacing the first.
FlowObject addFolder(FlowBuilder &builder, const QString &name, QPoint position)
{
    return builder.add(ZECore::ElementType::Folder, position,
                       {{XMLKey::NAME, name}, {XMLKey::DUPLICATELOGIC, XMLValues::ADDVERSIONNUM}});
}

// Adds a new folder in column 1 and a filtered connection that leads to it. The editor must be the
// one that the mask was written for, because the two are stored separately. A target that already
// exists can't be reached this way; sendToPress() connects its FTP element itself for that reason.
void addBranch(FlowBuilder &builder, const FlowObject &from, const QString &name, int row, const QString &editor,
               const QString &mask)
{
    const FlowObject connection = builder.connect(from, addFolder(builder, name, place(1, row)), {{XMLKey::INCLUDEMASK, mask}});
    // The mask alone is just text. The subtype on the same field records which editor it belongs
    // to, and connect() must have been given the mask before the field is looked up here.
    connection.getField(XMLKey::INCLUDEMASK).setProperty(XMLKey::SUBTYPE, editor);
}

void sortByName(FlowBuilder &builder)
{
    // Splits at single spaces, so "*.jpg *.jpeg" gives two patterns. Two spaces in a row would add
    // an empty pattern to the list.
    const auto patterns = [](const QString &list) {
        return ZECore::XMLValueProcessor::generateXMLValue(XMLValues::EDITOR_PATTERNS, list.split(u' '));
    };
    // Row 2 is level with the middle one of the three branches in rows 0, 2 and 4.
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 2));
    addBranch(builder, input, u"PDF files"_s, 0, XMLValues::EDITOR_FILEPATTERNS, patterns(u"*.pdf"_s));
    addBranch(builder, input, u"Images"_s, 2, XMLValues::EDITOR_FILEPATTERNS, patterns(u"*.jpg *.jpeg *.png *.tif *.tiff"_s));
    // This mask is a fixed value and not a list, so it doesn't go through patterns(). It takes
    // what the two branches above leave over, so their patterns needn't be repeated here.
    addBranch(builder, input, u"All other files"_s, 4, XMLValues::EDITOR_ALLOTHERFILES, XMLValues::ALLOTHERFILES);
}

void sortBySize(FlowBuilder &builder)
{
    // The limit is text, and valueType marks it as a whole number. The comparison is strict: a
    // size of 10000001 passes, while exactly 10000000 goes to the other branch.
    const ZECore::ConditionTerm isLarge{.variable = {u"Job.Size"_s, {}},
                                        .operation = ZECore::VariableOperation::Greater,
                                        .value = u"10000000"_s,
                                        .valueType = ZECore::VariableType::Integer};
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    // The condition is built as a structure and turned into the text form that a mask field holds,
    // which is why the editor here is the one for conditions.
    addBranch(builder, input, u"Larger than 10 MB"_s, 0, XMLValues::EDITOR_CONDITIONWITHVAR,
              ZECore::VariableManager::getXMLfromCondition({.terms = {isLarge}}));
    addBranch(builder, input, u"All other files"_s, 2, XMLValues::EDITOR_ALLOTHERFILES, XMLValues::ALLOTHERFILES);
}

// Both connections leave the input without a mask, so neither claims a job for itself: one leads
// straight to production, the other through the compressor into the archive.
void archiveACopy(FlowBuilder &builder)
{
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    const FlowObject compress = builder.add(ZECore::ElementType::Compress, place(1, 2));
    builder.connect(input, addFolder(builder, u"Production"_s, place(2, 0)));
    builder.connect(input, compress);
    builder.connect(compress, addFolder(builder, u"Archive"_s, place(2, 2)));
}

// The connection takes jobs only when they have not failed, or only when they have.
const FlowBuilder::Fields onlySuccess{{XMLKey::ERROR_, XMLValues::NO}};
// A warning doesn't count as a failure: onlySuccess switches off errors alone, and this set
// switches off the other two outcomes. Used together on one element, they give each of the three
// outcomes one way out.
const FlowBuilder::Fields onlyErrors{{XMLKey::SUCCESS, XMLValues::NO}, {XMLKey::WARNING, XMLValues::NO}};

void convertPostScript(FlowBuilder &builder)
{
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    // This type comes from a plug-in, so it has to be registered by addPluginType() before this
    // function is called.
    const FlowObject converter = builder.add(XMLValues::PDFCREATOR, place(1, 1), {{XMLKey::CONFIGURATION, u"Default"_s}});
    builder.connect(input, converter);
    builder.connect(converter, addFolder(builder, u"PDF files"_s, place(2, 0)), onlySuccess);
    builder.connect(converter, addFolder(builder, u"Not converted"_s, place(2, 2)), onlyErrors);
}

// A file is known by its content: one that is only called ".pdf" has no pages.
void sendToPress(FlowBuilder &builder)
{
    // Only the text of the expression is stored here; it is evaluated for a job when the flow
    // runs. A count of 0 fails the test, 1 passes it.
    const QString hasPages = u"new FileStatistics(job.getPath()).getNumber('NumberOfPages') > 0"_s;
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    // Built without addBranch(), which would put a folder at the end of the connection where the
    // FTP element has to be.
    const FlowObject press = builder.add(ZECore::ElementType::FTPSend, place(1, 0),
                                         {{XMLKey::NAME, u"Press"_s}, {XMLKey::DUPLICATELOGIC, XMLValues::ADDVERSIONNUM}});
    const FlowObject checked = builder.connect(input, press, {{XMLKey::NAME, u"PDF with pages"_s}});
    // The connection was made without a mask, so value and subtype are both set afterwards. They
    // name the same editor and must be changed together.
    checked.getField(XMLKey::INCLUDEMASK)
        .setValue(ZECore::XMLValueProcessor::generateXMLValue(XMLValues::EDITOR_SCRIPTEXP, {hasPages}));
    checked.getField(XMLKey::INCLUDEMASK).setProperty(XMLKey::SUBTYPE, XMLValues::EDITOR_SCRIPTEXP);
    builder.connect(press, addFolder(builder, u"Sent"_s, place(2, 0)), onlySuccess);
    // Catches what the expression turns down, including a file that is called ".pdf" but has no
    // pages.
    addBranch(builder, input, u"Not for the press"_s, 2, XMLValues::EDITOR_ALLOTHERFILES, XMLValues::ALLOTHERFILES);
}

// Two sources share one archive. Both attach hierarchy information to their jobs, and the archive
// builds its folders from that, so a source without it would not be sorted by customer.
void sortOrders(FlowBuilder &builder)
{
    // A mail without attachments still brings a job, because its message is then injected as a
    // file. With attachments, the message is left out.
    const FlowObject mailbox =
        builder.add(ZECore::ElementType::MailReceive, place(0, 0),
                    {{XMLKey::ATTACHHIERARCHYINFO, XMLValues::YES}, {XMLKey::INJECTMESSAGEASFILE, XMLValues::IFNOATTACHMENTS}});
    // Both level settings are 1: the hierarchy is taken from one level of subfolders on the
    // server, and the two values should stay in step.
    const FlowObject site = builder.add(ZECore::ElementType::FTPReceive, place(0, 3),
                                        {{XMLKey::SUBFOLDERLEVELS, u"1"_s},
                                         {XMLKey::ATTACHHIERARCHYINFO, XMLValues::YES},
                                         {XMLKey::INCLUDESUBFOLDERSLEVEL, u"1"_s}});
    // A folder behind the mailbox lets each mailed order go two ways, to the answer and to the
    // archive. Orders from the FTP site go to the archive alone, as they have no mail to answer.
    const FlowObject mailed = addFolder(builder, u"Orders by mail"_s, place(1, 0));
    const FlowObject archive = builder.add(ZECore::ElementType::ArchiveHierarchy, place(2, 3),
                                           {{XMLKey::NAME, u"Customers"_s}, {XMLKey::DUPLICATELOGIC, XMLValues::ADDVERSIONNUM}});
    // The recipient isn't written here but comes with the job, from the addresses attached to it.
    // The files themselves are not sent back.
    const FlowObject thanks = builder.add(ZECore::ElementType::MailSend, place(2, 0),
                                          {{XMLKey::NAME, u"Thank the customer"_s},
                                           {XMLKey::SUBJECT, u"Your files have arrived"_s},
                                           {XMLKey::INCLUDEATTACHEDADDRESSES, XMLValues::YES},
                                           {XMLKey::ATTACHFILES, XMLValues::NO}});
    builder.connect(mailbox, mailed);
    builder.connect(mailed, thanks);
    builder.connect(mailed, archive);
    builder.connect(site, archive);
}

void approveProofs(FlowBuilder &builder)
{
    const FlowObject input = addFolder(builder, u"Drop proofs here"_s, place(0, 1));
    const FlowObject checkpoint = builder.add(ZECore::ElementType::Checkpoint, place(1, 1), {{XMLKey::NAME, u"Approve proof"_s}});
    builder.connect(input, checkpoint);
    // The two ways out of the checkpoint differ only in the names of their connections, "OK" and
    // "Not OK", so these are what a reviewer's choice is told by.
    builder.connect(checkpoint, addFolder(builder, u"Approved"_s, place(2, 0)), {{XMLKey::NAME, u"OK"_s}});
    builder.connect(checkpoint, addFolder(builder, u"To correct"_s, place(2, 2)), {{XMLKey::NAME, u"Not OK"_s}});
}

// Makes the type of a plug-in known, as the server does for a running designer.
bool addPluginType(const QString &path)
{
    // A definition that can't be loaded is handled without a branch of its own: the loop below
    // gets an empty list, no object is found, and the count in the last line makes the function
    // return false.
    const auto definition = ZECore::XmlNode::load(path);
    QStringList objects;
    for (const ZECore::XmlNode &child : definition ? definition->children : std::vector<ZECore::XmlNode>()) {
        if (child.name == "Object"_L1)
            objects << QString::fromUtf8(child.toXml());
    }
    // There must be exactly two objects, and their order in the definition counts, since the first
    // and the last are passed as different arguments. The count is tested first, so first() and
    // last() are never called on an empty list.
    return objects.size() == 2 && ZECore::FlowStaticInfoManager::instance().setStaticPlugin(objects.first(), objects.last());
}

// The ways in which files get into a flow.
const char *const byFolder =
    "To try it, activate the flow, select its first folder, and drop a file into the Files pane. For daily "
    "work, choose a shared folder of your own as the Path of the first folder.";
// For the one sample that doesn't begin with a folder, sortOrders().
const char *const byServers = "Files come from a mailbox and from an FTP server: fill in both elements on the left, and the mail "
                              "server for answers in the preferences.";

// One row makes one package. The name serves as the flow's name and as the file name, so it must
// be unique and fit for a file system: a second row with the same name would replace the first
// one's package. The purpose and the way in are joined to form the description.
const struct
{
    const char *name;
    const char *purpose;
    const char *wayIn;
    void (*draw)(FlowBuilder &builder);
} samples[] = {
    {"Sort by file name", "Sorts files into folders for PDF files, images and all others, by patterns on the connections.",
     byFolder, sortByName},
    {"Sort by size", "Sets large files apart with a condition on the variable Job.Size.", byFolder, sortBySize},
    {"Archive a copy", "Passes each job on to production, and keeps a copy of it as a ZIP archive.", byFolder, archiveACopy},
    {"PostScript to PDF", "Turns PostScript and EPS files into PDF files, and sets apart what can't be converted.", byFolder,
     convertPostScript},
    {"Hot folder to press", "Sends PDF files to an FTP server, and sets all other files apart. Fill in the server at \"Press\".",
     byFolder, sendToPress},
    {"Orders by customer", "Puts each customer's files into a folder of their own, and thanks them by mail.", byServers,
     sortOrders},
    {"Proof approval", "Lets each proof wait until a remote user has approved it or sent it back.", byFolder, approveProofs},
};

} // namespace

// Registers the plug-in type, then draws and writes the samples one by one. The first package that
// can't be written ends the run with a failure, so that the build notices; packages written before
// it stay where they are.
int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    // The program's own name counts as the first of the three arguments. A definition that can't
    // be registered ends here too, before any package is touched.
    if (arguments.size() != 3 || !addPluginType(arguments[2])) {
        qCritical("Usage: write_sample_flows FOLDER PDF_CREATOR_DEFINITION");
        return EXIT_FAILURE;
    }
    const QDir folder(arguments[1]);
    for (const auto &sample : samples) {
        const QString name = QString::fromUtf8(sample.name);
        // A new builder for each sample keeps the elements of one flow out of the next.
        FlowBuilder builder(name);
        builder.flow()
            ->getHeader()
            .createField(XMLKey::DESCRIPTION)
            .setValue(QString::fromUtf8(sample.purpose) + u"\n\n"_s + QString::fromUtf8(sample.wayIn));
        sample.draw(builder);
        const QString package = folder.absoluteFilePath(name + u".sflow"_s);
        // Takes away the package of an earlier run. The result is not checked, because on a first
        // run there is nothing to remove.
        QFile::remove(package);
        // Creates the target folder with its parents if needed, and succeeds when it is already
        // there. It has to come before writePackage(), which the order of the || ensures.
        if (!folder.mkpath(u"."_s) || !Pictora::writePackage(*builder.flow(), package)) {
            qCritical("%s cannot be written", qUtf8Printable(package));
            return EXIT_FAILURE;
        }
    }
    return EXIT_SUCCESS;
}
