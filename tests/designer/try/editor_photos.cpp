/*
 * Photographs the editors for values and the panes of the monitoring. takeEditors() opens one
 * example after the other, brings it into a state worth showing and lets the album take and
 * dismiss it. takeFilledPanes() lays out job files and a server with prepared answers, shows the
 * panes on them and passes server and connection on to takeDashboard(). What appears only after a
 * delay is waited for before each picture.
 */
#include "designer/try/editor_photos.h"

#include "corekit/files/job_name.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/editors/example_requests.h"
#include "designer/editors/location_path_dialog.h"
#include "designer/editors/property_editor.h"
#include "designer/editors/sample_datasets.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/stand_in/example_data.h"
#include "designer/stand_in/stand_in.h"
#include "designer/try/album.h"
#include "designer/user_input.h"
#include "support/files.h"

#include <QApplication>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTreeView>

using namespace Qt::StringLiterals;

namespace {

// Sample values and paths are looked at a moment after the last change.
constexpr int settlingTime = 400;

void takeLocationPaths(Album &album)
{
    const std::pair<QString, GuiLib::LocationPath> examples[] = {
        {u"xmp"_s, {{}, {}, u"dc:creator/*[2]"_s, u"Text"_s}},
        {u"jdf"_s, {u"Ticket"_s, u"JDF"_s, u"/jdf:JDF/jdf:ResourcePool/jdf:Media[2]/@Weight"_s, u"Integer"_s}},
        {u"xpath"_s, {u"Order"_s, u"XML"_s, u"//i[2]"_s, u"Text"_s}}};
    for (const auto &[name, location] : examples) {
        GuiLib::LocationPathDialog dialog(std::make_shared<SampleOwner>(), location, nullptr);
        dialog.show();
        // Only the "xpath" example switches on the three options. Those already checked are left
        // alone, as a click would turn them off.
        for (auto *button : dialog.findChildren<QAbstractButton *>())
            if (name == "xpath"_L1 && !button->isChecked() &&
                QStringList{u"XPath expression"_s, u"Auto-indent"_s, u"Color-code"_s}.contains(button->text()))
                button->click();
        QTest::qWait(settlingTime);
        album.take(dialog, u"location-path-"_s + name);
    }
}

void takeDashboard(Album &album, StandIn &server, OstrelConnection &connection)
{
    // Some marks are used twice: %3 is the flow and its name, %4 the element's name and module,
    // and %2 both the ID and the day. ID 3 gives 03.05.2024, so IDs have to stay at one digit.
    const QString problem = u"<%1 ID='%2' Flow='%3' FlowName='%3' ElementName='%4' Module='%4' Job='_0024BHV_%5' JobStatus='%6' "
                            "TimeStamp='0%2.05.2024 10:15:30.123' Message='%7'/>"_s;
    server.setAnswer(
        u"GetDashboardData"_s,
        u"<DashboardData>"_s +
            problem.arg("Job"_L1, "1"_L1, "Proofing"_L1, "Uncompress"_L1, "menu.zip"_L1, "2"_L1, "The archive is damaged"_L1) +
            problem.arg("Job"_L1, "2"_L1, "Ads"_L1, "Preflight"_L1, "half page.pdf"_L1, "1"_L1,
                        "Fonts are not embedded: Helvetica-Bold, Univers 57 Condensed and Frutiger 45 Light"_L1) +
            problem.arg("Transfer"_L1, "3"_L1, "Proofing"_L1, "FTP"_L1, "cover.pdf"_L1, "0"_L1, "Cannot connect"_L1) +
            u"</DashboardData>"_s);
    GuiLib::DashboardPane pane(connection);
    pane.resize(1100, 280);
    pane.show();
    (void)waitFor([&pane] { return pane.topLevelItem(0)->childCount() > 0; });
    album.take(pane, u"pane-dashboard"_s);
    // Turns both options over, whatever they were, so a second call brings back the first state.
    const auto toggleOptions = [&pane] {
        for (const QString &option : {u"Grouping on"_s, u"Wrap text"_s})
            user::chooseFromMenu(*pane.viewport(), option);
    };
    toggleOptions();
    album.take(pane, u"pane-dashboard-grouped"_s);
    toggleOptions();
}

} // namespace

void takeEditors(Album &album)
{
    QWidget parent;
    for (const GuiLib::EditorRequest &request : exampleRequests()) {
        const QString editor = request.editorId;
        // Returns while the editor is still open, which is why the dialog can be fetched as the
        // active modal widget right after it.
        GuiLib::runPropertyEditor(parent, request);
        QWidget *dialog = QApplication::activeModalWidget();
        if (editor == "sltextwithvar"_L1)
            dialog->findChild<QPlainTextEdit *>()->moveCursor(QTextCursor::Left);
        // Editors such as "sltextwithvar" show a sample value that comes late; the others need no
        // wait.
        if (editor.endsWith("withvar"_L1))
            QTest::qWait(settlingTime);
        // The button opens a second dialog above the editor, which is then the active modal
        // widget. It is photographed and closed here, because takeDialogs() would otherwise take
        // both under one name, and the later picture would replace the earlier.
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
    // Declared before the server and the panes, so the files stay until those are gone.
    const QTemporaryDir folder;
    quint32 number = 70000;
    // The jobs get the numbers 70001 to 70003. The slash in the last one makes that job a folder
    // with a page in it, so the pane shows both kinds. The blanks give each file a size of 240,000
    // bytes.
    for (const QString &job : {u"cover.jpg"_s, u"poster.pdf"_s, u"book/page 1.pdf"_s})
        writeFile(folder.filePath(u"In/_%1_%2"_s.arg(ZECore::JobName::prefixFor(++number), job)), QByteArray(240'000, ' '));
    // Has no prefix with a number, unlike the jobs above.
    writeFile(folder.filePath(u"In/just arrived.pdf"_s));
    StandIn server;
    server.setAnswer(u"GetDatabase"_s, makeExampleLog(folder.path()));
    OstrelConnection connection;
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
    // One wait of 1600 ms serves both panes, which fill at the same time.
    QTest::qWait(4 * settlingTime);
    album.take(files, u"pane-files"_s);
    album.take(statistics, u"pane-statistics"_s);
    // Shares the running server, as a second one would need the same sockets.
    takeDashboard(album, server, connection);
}
