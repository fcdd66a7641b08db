// What the wizard and the editors make, run by the real server.
#include "corekit/flow/script_package.h"
#include "corekit/metadata/xmp_packet.h"
#include "corekit/test_server.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/editing.h"
#include "designer/editors/xml_model.h"
#include "designer/editors/xmp_model.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_view.h"
#include "designer/running_flows.h"
#include "designer/shell/designer.h"
#include "designer/shell/road.h"
#include "designer/wizard/flow_package.h"
#include "designer/wizard/flow_wizard.h"
#include "support/files.h"

#include <QDir>
#include <QHeaderView>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QTreeView>

using namespace Pictora;
using namespace user;
using ZECore::FlowObject;

namespace {

// Builds one UserPreference element for each entry of the map and submits them in a single group.
// Keys and values go into the XML as they are, so they must hold no markup characters such as & or
// <. A failed ASSERT_TRUE ends this function, not the test that called it.
void setPreferences(Designer &designer, const QMap<QString, QString> &values)
{
    QString entries;
    for (const auto &[key, value] : values.asKeyValueRange())
        entries += u"<UserPreference QSettingsKey='%1'>%2</UserPreference>"_s.arg(key, value);
    const QFuture<bool> isTaken = designer.core().workspace().connection.submitSettings(
        u"<UserPreferences><Group>%1</Group></UserPreferences>"_s.arg(entries));
    // The order of the two conditions matters: result() would block the thread whose event loop
    // has to bring the answer, so it is read after the wait has succeeded.
    ASSERT_TRUE(waitFor([&] { return isTaken.isFinished(); }) && isTaken.result());
}

// Goes to the next page of the wizard, enters a server there and tests the connection.
void addSource(FlowWizard &wizard, const QList<std::pair<const char *, QString>> &fields)
{
    press(wizard, u"Next >"_s);
    press(wizard, u"Add"_s);
    for (const auto &[name, text] : fields)
        type(wizard, name, text);
    type(wizard, "User", u"anna"_s);
    // The wrong password comes first, so the second round also shows that a failed test can be
    // repeated on the same page, and that its outcome replaces the old one.
    for (const auto &[password, outcome] :
         {std::pair("wrong", "Server ftp://127.0.0.1/in refuses"), {"secret", "Connection established"}}) {
        type(wizard, "Password", QLatin1String(password));
        press(wizard, u"Test connection"_s);
        ASSERT_TRUE(waitFor([&] { return button(wizard, u"Test connection"_s).isEnabled(); }));
        const QString told = shown<QLabel>(wizard, "outcome").text();
        EXPECT_TRUE(told.startsWith(QLatin1String(outcome))) << told;
    }
}

// Gives the server the element "Attach", which adds an XML and a JDF dataset to each job.
void installAttachScript(const QTemporaryDir &place)
{
    // The files bear the names of the dataset models, because the script joins the folder and the
    // model to find its source: for "Order" it reads the file XML, for "Ticket" the file JDF.
    writeFile(place.filePath(u"XML"_s), sampleXml);
    writeFile(place.filePath(u"JDF"_s), sampleJdf);
    const QString declaration =
        u"<Object><ElementFields><Name>Attach</Name><PositionInElementPane>Custom:</PositionInElementPane>"
        "<ConnectionType>Move</ConnectionType><IncomingConnections>Yes</IncomingConnections>"
        "<OutgoingConnections>Yes</OutgoingConnections></ElementFields></Object>"_s;
    // %1 is filled with the path of the temporary folder when the package is created, so that
    // folder has to outlive the jobs.
    const QString script = uR"(function jobArrived(s, job) {
        for (const [name, model] of [["Order", "XML"], ["Ticket", "JDF"]]) {
            const dataset = job.createDataset(model);
            File.write(dataset.getPath(), File.read("%1/" + model));
            job.setDataset(name, dataset);
        }
        job.sendToSingle(job.getPath());
    })"_s;
    const QDir folder(companyFolder() + u"/Nevaro Server/third-party-plugins/Attach"_s);
    ASSERT_TRUE(folder.mkpath(u"."_s));
    ASSERT_TRUE(ZECore::ScriptPackageManager::create(folder.filePath(u"Attach.sscript"_s), declaration, script.arg(place.path()),
                                                     true, {}));
}

// A flow whose jobs get their datasets, and then stay in the folder "Waiting".
QString writeMetadataFlow(const QTemporaryDir &place)
{
    // The jobs go from In through Attach to Waiting, and the connection behind Waiting is held, so
    // that they stop there and can be looked at. The last folder is needed to give the held
    // connection a destination.
    FlowBuilder builder(u"Metadata"_s);
    const FlowObject attach = builder.add(u"Attach"_s, {200, 100});
    const FlowObject waiting = builder.add(u"Folder"_s, {300, 100}, {{u"Name"_s, u"Waiting"_s}});
    builder.connect(builder.add(u"Folder"_s, {100, 100}, {{u"Name"_s, u"In"_s}}), attach);
    builder.connect(attach, waiting);
    builder.connect(waiting, builder.add(u"Folder"_s, {400, 100}), {{u"Hold"_s, u"Yes"_s}});
    EXPECT_TRUE(writePackage(*builder.flow(), place.filePath(u"flow.sflow"_s)));
    return place.filePath(u"flow.sflow"_s);
}

// Adds a variable and the value that the tree shows for each row that has a value.
void collectValues(const GuiLib::DatasetModel &model, const QString &dataset, QMap<QString, QString> &values,
                   const QModelIndex &parent = {})
{
    // Goes down the tree depth first, below rows with and without a value. The key is the variable
    // as it would stand in a text, and the value is what the model selects for the same path. Two
    // rows with equal paths share one entry, and the later one wins.
    for (int row = 0; row < model.rowCount(parent); ++row) {
        const QModelIndex index = model.index(row, 0, parent);
        const QString path = index.data(Qt::UserRole).toString();
        if (model.shape(index) == GuiLib::DatasetModel::Shape::Value ||
            model.shape(index) == GuiLib::DatasetModel::Shape::LanguageText)
            values.insert(
                ZECore::VariableManager::formatVariable({u"Metadata.Text"_s, {{u"Dataset"_s, dataset}, {u"Path"_s, path}}}),
                model.select(path).value);
        collectValues(model, dataset, values, index);
    }
}

// Collects from the samples what the models of the editors show, as the expected side of a
// comparison with the server. The dataset names match those that the Attach script sets; the XMP
// has none, since it is embedded in the job's file.
QMap<QString, QString> valuesInTheTrees()
{
    ZECore::SDocument xmp;
    ZECore::SDocument xml;
    ZECore::SDocument jdf;
    EXPECT_TRUE(xmp.setContent(sampleXmp) && xml.setContent(sampleXml) && jdf.setContent(sampleJdf));
    QMap<QString, QString> values;
    collectValues(GuiLib::XMPModel(xmp), {}, values);
    collectValues(GuiLib::XmlModel(xml, false, false), u"Order"_s, values);
    collectValues(GuiLib::XmlModel(jdf, true, true), u"Ticket"_s, values);
    collectValues(GuiLib::XmlModel(jdf, true, false), u"Ticket"_s, values);
    return values;
}

} // namespace

TEST_F(Road, AWizardFlowKeepsEveryFileThatItReceivesAndSendsAMailAbout)
{
    const QTemporaryDir place;
    // QTemporaryDir lets only its owner in. With the execute bit for others, a server under
    // another user can pass through to the folders below.
    ASSERT_TRUE(QFile::setPermissions(place.path(), QFile::permissions(place.path()) | QFile::ExeOther)) << "for the mail server";
    writeFile(place.filePath(u"ftp/in/same.pdf"_s), "first");
    writeFile(place.filePath(u"ftp/in/below/same.pdf"_s), "second");
    writeFile(place.filePath(u"ftp/in/notes.txt"_s), "third");
    // The mail is a PDF as a whole: its own headers name the type and the file, and there is no
    // multipart body around it.
    writeFile(place.filePath(u"inbox/new/1"_s), "From: bert@example.com\r\nSubject: Job\r\nContent-Type: application/pdf\r\n"
                                                "Content-Disposition: attachment; filename=same.pdf\r\n\r\nfourth");
    const RealServer ftp(u"pyftpdlib"_s, place.filePath(u"ftp"_s));
    const RealServer pop3(u"pop3"_s, place.filePath(u"inbox"_s));
    const RealServer smtp(u"smtp"_s, place.filePath(u"sent"_s));
    for (const QString &part : {u"cur"_s, u"new"_s, u"tmp"_s})
        QDir(place.filePath(u"sent"_s)).mkdir(part);
    Designer designer;
    ASSERT_TRUE(designer.start());
    setPreferences(designer, {{u"MailSend/SMTPServerAddress"_s, u"127.0.0.1"_s},
                              {u"MailSend/SMTPPort"_s, QString::number(smtp.port)},
                              {u"MailSend/SMTPAuth"_s, u"No"_s},
                              {u"MailSend/ReplyEmailAddress"_s, u"shop@example.com"_s}});
    // The designer's wizard is put away, and the test drives one of its own, whose flow it adds by
    // hand further down.
    wizardOf(designer).reject();
    FlowWizard wizard(nullptr);
    wizard.show();
    clickRow(wizard, "starts", u"Receive and sort"_s);
    press(wizard, u"Next >"_s);
    type(wizard, "flowName", u"Jobs"_s);
    addSource(wizard, {{"Server", u"ftp://127.0.0.1/in"_s}, {"Port", QString::number(ftp.port)}});
    press(wizard, u"Next >"_s);
    press(wizard, u"Add"_s);
    type(wizard, "Server", u"127.0.0.1:%1"_s.arg(pop3.port));
    type(wizard, "User", u"anna"_s);
    type(wizard, "Password", u"secret"_s);
    press(wizard, u"Next >"_s);
    press(wizard, u"Add"_s);
    type(wizard, "Name", u"PDF"_s);
    pick(wizard, "Kind", u"By file name pattern"_s);
    press(wizard, u"Next >"_s);
    press(wizard, u"Add"_s);
    shown<QListWidget>(wizard, "Folders").item(0)->setCheckState(Qt::Checked);
    shown<QPlainTextEdit>(wizard, "Addresses").setPlainText(u"anna@example.com"_s);
    press(wizard, u"Finish"_s);
    designer.core().workspace().flows.addFlow(wizard.flow());

    const QMap<QString, QDir> folders = activate(designer, u"Jobs"_s);
    EXPECT_TRUE(comesToHold(place.filePath(u"sent/new"_s), 3));
    EXPECT_TRUE(comesToHold(folders[u"All other files"_s], 1));
    EXPECT_TRUE(comesToHold(folders[u"PDF"_s], 3));
    // The contents tell the files apart where the names cannot: three files with a repeated
    // content would pass the count but not this set.
    QSet<QByteArray> kept;
    for (const QFileInfo &file : folders[u"PDF"_s].entryInfoList(QDir::Files))
        kept << contentOf(file.filePath()).trimmed();
    EXPECT_EQ(kept, (QSet<QByteArray>{"first", "second", "fourth"}));
    EXPECT_TRUE(comesToHold(place.filePath(u"ftp/in"_s), 0));
}

// Takes the samples through the wizard and runs each without an edit. The waiting comes in a
// second loop, after all three have got their file, so that they can work at the same time.
TEST_F(Road, TheSampleFlowsRunAsTheyAre)
{
    Designer designer;
    ASSERT_TRUE(designer.start());
    clickRow(wizardOf(designer), "starts", u"Import sample"_s);
    ASSERT_TRUE(waitFor([&] { return button(wizardOf(designer), u"Finish"_s).isEnabled(); }));
    press(wizardOf(designer), u"Finish"_s);
    QList<QDir> goals;
    for (const auto &[flow, goal] :
         {std::pair("Sort by size", "All other files"), {"Sort by file name", "PDF files"}, {"Archive a copy", "Archive"}}) {
        const QMap<QString, QDir> folders = activate(designer, QLatin1String(flow));
        writeFile(folders[u"Drop files here"_s].filePath(u"a.pdf"_s));
        goals << folders[QLatin1String(goal)];
    }
    for (const QDir &goal : std::as_const(goals))
        EXPECT_TRUE(comesToHold(goal, 1)) << goal.path();
}

// Follows a job from file to column: the script attaches two datasets, the job waits in front of a
// held connection, and a custom column is defined with variables picked from its metadata. At the
// end the server itself works out the variables of the sample trees, and its answers must equal
// what the trees show.
TEST_F(Road, LeadsFromTheMetadataOfAJobToVariablesAndACustomColumn)
{
    const QTemporaryDir place;
    const QString picture = place.filePath(u"cover.jpg"_s);
    QImage pixels(8, 8, QImage::Format_RGB32);
    pixels.fill(Qt::white);
    ASSERT_TRUE(pixels.save(picture) && ZECore::XmpPacket(sampleXmp).writeInto(picture));
    installAttachScript(place);
    Designer designer;
    ASSERT_TRUE(designer.start());
    wizardOf(designer).reject();
    designer.core().workspace().exchange.importFlows({writeMetadataFlow(place)});
    const QMap<QString, QDir> folders = activate(designer, u"Metadata"_s);
    writeFile(folders[u"In"_s].filePath(u"cover.jpg"_s), contentOf(picture));
    ASSERT_TRUE(comesToHold(folders[u"Waiting"_s], 1));

    designer.selectFlow(u"Metadata"_s);
    FlowView &flow = *designer.flow(u"Metadata"_s);
    for (const BackingFolderInfo &folder : flow.backingFolders())
        if (folder.elementName == "Waiting"_L1)
            flow.select({folder.elementId});
    const auto &files = *designer.window().findChild<QTreeView *>(u"files"_s);
    ASSERT_TRUE(waitFor([&] { return files.isVisible() && files.model()->rowCount(files.model()->index(0, 0)) == 1; }));
    const QPoint customColumn(files.header()->sectionViewportPosition(FilesModel::FirstCustom) + 10, 5);
    ASSERT_TRUE(chooseFromMenu(*files.header()->viewport(), u"Define text with variables"_s, customColumn));
    QDialog &text = *frontDialog();
    clickRow(text, "groups", u"Metadata"_s);
    clickRow(text, "variables", u"Text"_s);
    const struct
    {
        QString dataset;
        QString row;
        QString type;
        QString value;
    } locations[] = {{{}, u"[2]"_s, u"Text"_s, u"Bert <b>"_s},
                     {u"Ticket"_s, u"@JobID"_s, u"Text"_s, u"J42"_s},
                     {u"Order"_s, u"items"_s, u"Text Indexed"_s, u"a;b"_s},
                     {u"Order"_s, {}, u"Integer"_s, u"8"_s}};
    for (const auto &location : locations) {
        press(text, u"Build location path"_s);
        QDialog &builder = *frontDialog(&text);
        ASSERT_TRUE(waitFor([&] { return button(builder, u"External"_s).isEnabled(); }));
        if (!location.dataset.isEmpty())
            clickRow(builder, "datasets", location.dataset);
        if (location.row.isEmpty()) {
            press(builder, u"XPath expression"_s);
            QAction &offer = *shown<QLineEdit>(builder, "path").actions().first();
            ASSERT_TRUE(waitFor([&] { return offer.isEnabled(); }));
            offer.trigger();
            ASSERT_TRUE(chooseEntry(u"count(//*)"_s));
        } else {
            clickRow(builder, "dataTree", location.row);
        }
        ASSERT_TRUE(waitFor([&] { return button(builder, location.type).isEnabled(); }));
        press(builder, location.type);
        ASSERT_TRUE(waitFor([&] { return canPressOk(builder); }));
        builder.accept();
        EXPECT_TRUE(waitFor([&] { return textOf(text, "variableValue") == location.value; })) << textOf(text, "variableValue");
    }
    text.accept();
    const QModelIndex cell = files.model()->index(0, FilesModel::FirstCustom, files.model()->index(0, 0));
    // Each round has added its variable to the text, so the cell shows the four values without a
    // gap: Bert <b>, J42, a;b and 8.
    EXPECT_TRUE(waitFor([&] { return cell.data() == "Bert <b>J42a;b8"_L1; }));

    const QMap<QString, QString> inTrees = valuesInTheTrees();
    const auto owner = flow.properties()->children(false).first()->owner();
    const QFuture<QStringList> fromServer =
        owner->sampleValues(inTrees.keys(), owner->sampleJobs().result().value(0), u"Name"_s, false);
    ASSERT_TRUE(waitFor([&] { return fromServer.isFinished(); }));
    // keys() and values() of a QMap come in the same order, sorted by key, so the answers can be
    // compared with the values place by place.
    EXPECT_EQ(fromServer.result(), inTrees.values());
}
