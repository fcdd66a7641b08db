#include "designer/try/editor_photos.h"

#include "corekit/files/job_name.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/editors/location_path_dialog.h"
#include "designer/editors/property_editor.h"
#include "designer/editors/sample_datasets.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/stand_in/example_data.h"
#include "designer/stand_in/stand_in.h"
#include "designer/try/album.h"
#include "support/files.h"

#include <QApplication>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTreeView>

using namespace Qt::StringLiterals;
using ZECore::VariableOperation, ZECore::XMLValueProcessor;

namespace {

// Sample values and paths are looked at a moment after the last change.
constexpr int settlingTime = 400;

QString exampleValue(const QString &editor)
{
    if (editor.startsWith("metadatafields"_L1))
        return XMLValueProcessor::generateXMLValue(
            editor, QList<ZECore::MetadataField>{
                        {{{u"Label"_s, u"Order number"_s}, {u"DataType"_s, u"string"_s}, {u"DefineVariables"_s, u"Yes"_s}},
                         u"[Job.NameProper]"_s},
                        {{{u"Label"_s, u"Client"_s}, {u"DataType"_s, u"enum:Ads\nBooks"_s}}, u"Ads"_s}});
    if (editor.endsWith("datafieldsedit"_L1))
        return XMLValueProcessor::generateXMLValue(editor,
                                                   QList<ZECore::UniversalData>{{u"Order"_s, u"XML"_s, u"/data/order.xml"_s}});
    if (editor.endsWith("einfoedit"_L1))
        return XMLValueProcessor::generateXMLValue(
            editor, QList<ZECore::EmailInfo>{{{u"anna@example.com"_s}, u"Your job has arrived."_s, false, u"<all>"_s}});
    if (editor == "conditionwithvar"_L1)
        return ZECore::VariableManager::getXMLfromCondition(
            {.terms = {{{u"Job.Name"_s, {}}, VariableOperation::Matches, u"^cover"_s},
                       {{u"Job.Size"_s, {}}, VariableOperation::Equal, {}},
                       {{u"Job.IsFile"_s, {}}, VariableOperation::True, {}}},
             .combinations = {ZECore::Combination::Or, ZECore::Combination::And},
             .precedence = ZECore::Combination::Or});
    if (editor == "sltextwithvar"_L1)
        return uR"([Job.Name] by [Metadata.TextIndexed:Path="dc:creator",Separator=", "])"_s;
    return editor == "mltextwithvar"_L1 ? u"Dear [Job.Client],\n\n[Job.Name] has arrived."_s : QString();
}

void takeLocationPaths(Album &album)
{
    const std::pair<QString, GuiLib::LocationPath> examples[] = {
        {u"xmp"_s, {{}, {}, u"dc:creator/*[2]"_s, u"Text"_s}},
        {u"jdf"_s, {u"Ticket"_s, u"JDF"_s, u"/jdf:JDF/jdf:ResourcePool/jdf:Media[2]/@Weight"_s, u"Integer"_s}},
        {u"xpath"_s, {u"Order"_s, u"XML"_s, u"//i[2]"_s, u"Text"_s}}};
    for (const auto &[name, location] : examples) {
        GuiLib::LocationPathDialog dialog(std::make_shared<SampleOwner>(), location, nullptr);
        dialog.show();
        for (auto *button : dialog.findChildren<QAbstractButton *>())
            if (name == "xpath"_L1 && !button->isChecked() &&
                QStringList{u"XPath expression"_s, u"Auto-indent"_s, u"Color-code"_s}.contains(button->text()))
                button->click();
        QTest::qWait(settlingTime);
        album.take(dialog, u"location-path-"_s + name);
    }
}

} // namespace

void takeEditors(Album &album)
{
    QWidget parent;
    for (const char *id : {"description", "folderpatterns", "types", "askplugin2", "filetype", "einfoedit", "mapeinfoedit",
                           "accountsdef", "metadatafieldsedit", "metadatafieldsread", "globaldatafieldsedit",
                           "scriptermetadatafieldsedit", "sltextwithvar", "mltextwithvar", "conditionwithvar", "choosedir"}) {
        const QString editor = QLatin1String(id);
        GuiLib::runPropertyEditor(parent, {.editorId = editor,
                                           .value = exampleValue(editor),
                                           .title = GuiLib::editorTitle(editor, u"string"_s),
                                           .help = GuiLib::editorHelp(editor, u"string"_s, u"Folder"_s, u"Any"_s),
                                           .propertyType = u"string"_s,
                                           .owner = std::make_shared<SampleOwner>()});
        QWidget *dialog = QApplication::activeModalWidget();
        if (editor == "sltextwithvar"_L1)
            dialog->findChild<QPlainTextEdit *>()->moveCursor(QTextCursor::Left);
        if (editor.endsWith("withvar"_L1))
            QTest::qWait(settlingTime);
        if (editor == "choosedir"_L1) {
            for (auto *button : dialog->findChildren<QPushButton *>())
                if (button->text() == "Anonymous"_L1)
                    button->click();
            album.take(*QApplication::activeModalWidget(), u"anonymous-login"_s);
            QApplication::activeModalWidget()->close();
        }
        album.takeDialogs(u"editor-"_s + editor);
    }
    takeLocationPaths(album);
    GuiLib::askForText(parent, u"Enter folder name"_s, u"Enter the name of the folder being created"_s);
    album.takeDialogs(u"folder-name"_s);
}

void takeFilledPanes(Album &album)
{
    using Pictora::FilesModel;
    const QTemporaryDir folder;
    quint32 number = 70000;
    for (const QString &job : {u"cover.jpg"_s, u"poster.pdf"_s, u"book/page 1.pdf"_s})
        writeFile(folder.filePath(u"In/_%1_%2"_s.arg(ZECore::JobName::prefixFor(++number), job)), QByteArray(240'000, ' '));
    writeFile(folder.filePath(u"In/just arrived.pdf"_s));
    StandIn server;
    server.setAnswer(u"GetDatabase"_s, makeExampleLog(folder.path()));
    OstrelConnection connection(u"Nevaro"_s, {}, server.port());
    ServerOperationDialog dialog(connection);
    RequestCollector requests(connection, dialog);

    Pictora::FilesView files(requests, connection);
    files.showBackingFolders(
        {{.folderPath = folder.filePath(u"In"_s), .flowId = u"1"_s, .elementId = u"2"_s, .elementName = u"In"_s}});
    auto *model = qobject_cast<FilesModel *>(files.findChild<QTreeView *>(u"files"_s)->model());
    model->setCustomTitle(FilesModel::FirstCustom, u"Approved"_s);
    model->setCustomValue(FilesModel::FirstCustom, {u"conditionwithvar"_s, u"true"_s});
    files.resize(1000, 240);
    files.show();
    Pictora::StatisticsPane statistics(1, connection);
    statistics.resize(640, 300);
    statistics.show();
    QTest::qWait(4 * settlingTime);
    album.take(files, u"pane-files"_s);
    album.take(statistics, u"pane-statistics"_s);
}
