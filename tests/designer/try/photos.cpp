// Photographs the program with example flows, light and dark, for people to look at: designer_photos FOLDER [--window | --docs]
#include "corekit/files/job_name.h"
#include "corekit/values/value_document.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/properties_pane.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/new_objects.h"
#include "designer/monitoring/log_file.h"
#include "designer/monitoring/message_pane.h"
#include "designer/properties/properties_explorer.h"
#include "designer/shell/preferences_dialog.h"
#include "designer/shell/workspace_core.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/try/album.h"
#include "designer/try/editor_photos.h"
#include "designer/try/gallery.h"
#include "designer/try/moments.h"
#include "designer/try/shell_dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/look.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDirIterator>
#include <QPainter>
#include <QTemporaryDir>
#include <QTest>

using namespace Pictora;
using namespace Qt::StringLiterals;

namespace {

// All icons on one sheet, with their names.
QPixmap iconSheet(qreal density)
{
    const int columns = 16;
    const int cell = 76;
    QStringList names;
    QDirIterator files(":/icons", {"*.svg"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        names << files.next().mid(7).chopped(4);
    names.sort();
    // Whole rows plus one, so 40 icons get three rows. With 32 icons the third row stays empty.
    QPixmap sheet(QSize(columns * cell, (int(names.size()) / columns + 1) * cell) * density);
    // The pixmap has more pixels, but painting goes on in logical units: at density 2 a sheet 1216
    // wide has 2432 pixels across.
    sheet.setDevicePixelRatio(density);
    sheet.fill(QGuiApplication::palette().color(QPalette::Window));
    QPainter painter(&sheet);
    QFont font = painter.font();
    font.setPointSizeF(6);
    painter.setFont(font);
    painter.setPen(QGuiApplication::palette().color(QPalette::WindowText));
    for (int i = 0; i < names.size(); ++i) {
        // Fills row by row: icon 17 stands in column 1 of row 1, at 76, 76.
        const QRect place(i % columns * cell, i / columns * cell, cell, cell);
        const int size = names[i].startsWith("elements/") ? 32 : 16;
        // The icon sits 8 above the middle of its cell, to leave room for the name below.
        GuiLib::icon(names[i]).paint(&painter, QRect(place.center() - QPoint(size / 2, size / 2 + 8), QSize(size, size)));
        painter.drawText(place.adjusted(2, 0, -2, -8), Qt::AlignHCenter | Qt::AlignBottom, names[i].section('/', -1));
    }
    return sheet;
}

// Takes the first element with the name. If there is none, the result is 0, 0, the corner of the
// viewport, and the caller is not told.
QPoint placeOf(const FlowDesignArea &area, const FlowView &view, const QString &name)
{
    for (const ZECore::FlowObject &object : view.flow()->getFlowObjects())
        if (object.getName() == name)
            return area.mapFromScene(object.getFieldAsInt(u"Xpos"_s) + 16, object.getFieldAsInt(u"Ypos"_s) + 16);
    return {};
}

// jobName() goes round these with number % 4, so the 4 there must follow the length of this list.
const QString jobNames[] = {u"Spring catalogue 2024, cover.pdf"_s, u"ad_half_page_cmyk.pdf"_s, u"Menu card Löwen.zip"_s,
                            u"business-cards_anna.pdf"_s};

// The same number always leads to the same job, so the log, the progress and the problems can
// speak of one job by its number. Number 5 takes the second name and the prefix for 70185.
QString jobName(int number)
{
    return ZECore::JobName::make(ZECore::JobName::prefixFor(quint32(70000 + number * 37)), jobNames[number % 4]);
}

// The number of jobs depends on the element's id, so that the folders differ but stay the same in
// each run: id 4 gets 52 jobs, id 10 gets 10. An id that is no number counts as 0 and gets none. A
// file that cannot be created is passed over.
void fillFolders(const FlowView &view)
{
    for (const BackingFolderInfo &folder : view.backingFolders())
        for (int i = 0; i < folder.elementId.toInt() * 13 % 120; ++i)
            if (QFile job(folder.folderPath + u'/' + jobName(i)); job.open(QIODevice::WriteOnly))
                job.resize((i * 7 + 3) * 41000);
}

// Sends the move straight to the viewport, so the real pointer stays where it is and does not
// matter.
void point(FlowDesignArea &area, QPoint at, Qt::MouseButtons buttons = {})
{
    QMouseEvent event(QEvent::MouseMove, at, area.viewport()->mapToGlobal(at), Qt::NoButton, buttons, {});
    QApplication::sendEvent(area.viewport(), &event);
}

// Takes one canvas through a row of states, each built on the one before. The first flow must have
// the elements that are looked up here by type, and a connection that leaves its first Checkpoint.
void takeCanvas(Album &album, StandIn &server)
{
    OstrelConnection connection;
    ElementCatalogue catalogue;
    // Declared before the canvas and the shown flows, which are given pointers to these views, so
    // that the views are destroyed after them.
    std::vector<std::unique_ptr<FlowView>> views;
    // These pointers stay valid while the vector grows, because it moves the unique_ptr and not
    // the view.
    QList<FlowView *> flows;
    for (const QString &id : server.flowIds()) {
        views.push_back(std::make_unique<FlowView>(server.flow(id), QString(), connection));
        flows << views.back().get();
    }
    FlowView &view = *flows.first();
    ShownFlows shown;
    FlowDesignArea area(shown, catalogue, connection);
    area.resize(1200, 400);
    area.show();
    area.setFocus();
    album.take(area, u"canvas-nothing"_s);
    shown.show({&view});
    view.select({view.flow()->getFlowObjects(ZECore::ElementType::Checkpoint).first().getId()});
    album.take(area, u"canvas"_s);
    point(area, placeOf(area, view, u"Unpacked"_s));
    album.take(area, u"canvas-hover"_s);
    QTest::mouseDClick(area.viewport(), Qt::LeftButton, {}, placeOf(area, view, u"Unpacked"_s));
    // Else the button counts as pressed from now on.
    QTest::mouseRelease(area.viewport(), Qt::LeftButton, {}, placeOf(area, view, u"Unpacked"_s));
    point(area, placeOf(area, view, u"Plate setter"_s));
    album.take(area, u"canvas-connecting"_s);
    // Ends the connecting that the double click began, so that the next photographs do not show
    // it.
    view.scene().leaveMode();
    view.select({view.flow()
                     ->getOutgoingConnections(view.flow()->getFlowObjects(ZECore::ElementType::Checkpoint).first().getId())
                     .last()
                     .getId()});
    album.take(area, u"canvas-connection"_s);
    view.scene().editName(view.flow()->getFlowObjects(ZECore::ElementType::Uncompress).first().getId());
    album.take(area, u"canvas-naming"_s);
    view.scene().leaveMode();
    // The jobs, the running state and the problem are all in place before the wait, so that one
    // photograph shows them together.
    fillFolders(view);
    view.setState(ZECore::FlowState::Running);
    area.setProblems(
        {{{view.flowId(), view.flow()->getFlowObjects(ZECore::ElementType::FTPSend).first().getId()}, u"Cannot connect"_s}});
    QTest::qWait(400);
    album.take(area, u"canvas-running"_s);
    shown.show(flows);
    QTest::qWait(400);
    album.take(area, u"canvas-tiles"_s);
}

// Stands both in the log and among the problems, so that the two tell of the same failure.
const QString unreachable =
    u"Can't connect to the FTP server; error message: Failed to connect to ftp.platesetter.example port 21 after 2 ms: Couldn't connect to server"_s;

// Two days of a print shop, in the server's own words.
void writeLog(LogFile &log)
{
    const LogFile::Message day[] = {
        {.text = u"Moved job to folder 'Unpacked'"_s, .element = u"Uncompress"_s, .module = u"Uncompress"_s},
        {.text = u"Logged in to FTP server ftp.platesetter.example"_s, .element = u"Plate setter"_s, .module = u"FTP send"_s},
        {.text = u"The job was changed while it was being copied; it is tried again in a minute"_s,
         .type = u"warning"_s,
         .element = u"Incoming"_s,
         .module = u"Folder"_s},
        {.text = u"Moved job to folder 'Office files'"_s, .element = u"Unpacked"_s, .module = u"Folder"_s},
        {.text = unreachable, .type = u"error"_s, .element = u"Plate setter"_s, .module = u"FTP send"_s},
        {.text = u"Finished sending message to proofs@printshop.example"_s,
         .element = u"Ask customer"_s,
         .module = u"Mail send"_s},
    };
    QList<LogFile::Message> messages;
    for (int i = 0; i < 900; ++i) {
        // The squares mix the six messages unevenly, yet alike in each run: i from 0 to 6 picks 0,
        // 0, 1, 2, 4, 0, 3.
        LogFile::Message message = day[size_t(i * i / 4) % std::size(day)];
        // The oldest message comes first, 2700 minutes or 45 hours back, and the last one is 3
        // minutes old.
        message.minutesAgo = (900 - i) * 3;
        // Five messages in a row belong to one job, which makes 180 jobs.
        message.file = jobName(i / 5);
        message.flow = u"Proofing"_s;
        messages << message;
    }
    ZECore::SqliteFile statistics;
    // The statistics go into the same database file as the log, so it is opened only after the log
    // was written. The UPDATE has no condition: all folders get the same first and last time,
    // while those of jobstate stay NULL.
    if (!log.write(messages) ||
        !statistics.open(
            log.path(), ZECore::SqliteFile::Mode::ReadWrite,
            "CREATE TABLE IF NOT EXISTS folderstat(folder TEXT, count INTEGER, totaltime REAL, first TEXT, last TEXT);"
            "CREATE TABLE IF NOT EXISTS jobstate(state TEXT, count INTEGER, totaltime REAL, first TEXT, last TEXT);"
            "INSERT INTO folderstat(folder,count,totaltime) "
            "VALUES('Incoming',412,2900),('Unpacked',398,31000),('Approved',240,99000),"
            "('Corrections',71,240000),('Office files',64,5200),('Archive',61,900);"
            "INSERT INTO jobstate(state,count,totaltime) VALUES('Waiting for approval',310,520000),('Approved',240,99000),"
            "('On press',180,740000);"
            "UPDATE folderstat SET first='2024-05-02T08:15:30.000Z', last='2024-05-03T17:40:00.000Z'"))
        std::printf("No log\n");
}

// Only prepares answers. The program sees them when it asks the server, so this must come before
// that.
void tellOfWork(StandIn &server)
{
    // The place %3 is used twice, for the file name and the ticket. All values go into a single
    // arg() call, which does not look for places again in what it has inserted.
    const QString job = u"<Job FlowName='Proofing' ElementName='%1' Module='%2' FileName='%3' SecondsElapsed='83' "
                        "Ticket='%3' ProgressValue='%4'>%5</Job>"_s;
    server.setAnswer(u"GetProgressInfo"_s,
                     u"<ProgressInfo>"_s +
                         job.arg(u"Uncompress"_s, u"Uncompress"_s, jobName(2), u"-1"_s, u"Performing uncompress..."_s) +
                         job.arg(u"Plate setter"_s, u"FTP send"_s, jobName(5), u"62"_s, u"Started uploading file..."_s) +
                         job.arg(u"Ask customer"_s, u"Mail send"_s, jobName(7), u"-1"_s, u"Preparing for sending mail..."_s) +
                         u"</ProgressInfo>"_s);
    const QString time = QDateTime::currentDateTime().toString(u"dd.MM.yyyy hh:mm:ss.zzz"_s);
    // The message stands in double quotes, unlike the other attributes, because its texts contain
    // apostrophes, as in "Can't connect", which would end a value in single quotes. The time can
    // be joined in before arg() since it has no percent sign.
    const QString problem = u"<%1 ID='%2' Flow='%3' FlowName='Proofing' Element='4' ElementName='%4' TimeStamp='"_s + time +
                            u"' Module='%5' Job='%6' JobStatus='%7' Message=\"%8\"/>"_s;
    // The problems need a flow to belong to, so the server must have at least one.
    const QString flow = server.flowIds().first();
    const QString noAddress = u"No destination email addresses for job '%1'"_s.arg(jobName(9));
    server.setAnswer(
        u"GetDashboardData"_s,
        u"<DashboardData>"_s +
            problem.arg(u"Job"_s, u"J1"_s, flow, u"Uncompress"_s, u"Uncompress"_s, jobName(6), u"2"_s,
                        u"Failed to uncompress file or folder: internal library error"_s) +
            problem.arg(u"Job"_s, u"J2"_s, flow, u"Ask customer"_s, u"Mail send"_s, jobName(9), u"2"_s, noAddress) +
            problem.arg(u"Transfer"_s, u"T1"_s, flow, u"Plate setter"_s, u"FTP send"_s, jobName(5), u"2"_s, unreachable) +
            u"</DashboardData>"_s);
}

void takeMessages(Album &album, StandIn &server)
{
    LogFile log;
    // The server names the log while it has no messages yet, which gives the picture of the empty
    // pane.
    server.setAnswer(u"GetDatabase"_s, log.path());
    OstrelConnection connection;
    GuiLib::MessagePane pane(1, connection);
    pane.resize(1300, 420);
    pane.show();
    QTest::qWait(200);
    album.take(pane, u"messages-none"_s);
    writeLog(log);
    // Shown anew after the log was filled, so that the pane looks at it again.
    pane.hide();
    pane.show();
    QTest::qWait(300);
    album.take(pane, u"messages"_s);
    auto *type = pane.findChild<QComboBox *>(u"filter1"_s);
    auto *text = pane.findChild<QComboBox *>(u"filter7"_s);
    type->setEditText(u"error"_s);
    QTest::qWait(300);
    album.take(pane, u"messages-filtered"_s);
    // The filter for errors is still set, so a message would have to match both.
    text->setEditText(u"elephant"_s);
    QTest::qWait(300);
    album.take(pane, u"messages-no-match"_s);
    type->clearEditText();
    text->clearEditText();
    QTest::qWait(300);
}

void takePreferences(Album &album)
{
    // SOURCES must be defined by the build as a string literal, as it is joined to the path at
    // compile time. If the file cannot be read, there is no picture and no message.
    QFile server(QStringLiteral(SOURCES "/resources/preferences/server.xml"));
    if (!server.open(QIODevice::ReadOnly))
        return;
    PreferencesDialog dialog(QString::fromUtf8(server.readAll()));
    dialog.show();
    album.take(dialog, u"preferences"_s);
}

// The properties of every element, with all fields that can be shown.
void takeProperties(Album &album)
{
    const auto flow = twoFolders(u"All elements"_s);
    for (const ElementType &type : ElementCatalogue().elements()) {
        // All elements lie on the same spot, which does no harm because only their properties are
        // photographed.
        ZECore::FlowObject element = newElement(*flow, type.id, {64, 64});
        // A field can name another one in Dependency and the values of it for which it applies in
        // Dependencyvalue. The other field gets the first of these: "a;b" sets it to "a". Where
        // several fields depend on the same one, the last of them decides.
        for (const ZECore::FlowObjectField &field : element.getFields())
            if (ZECore::FlowObjectField master = element.getField(field.getProperty(u"Dependency"_s)); !master.isNull())
                master.setValue(field.getProperty(u"Dependencyvalue"_s).section(u';', 0, 0));
    }
    OstrelConnection connection;
    FlowView view(flow->freeze(), {}, connection);
    ShownFlows shown;
    PropertiesPane pane(shown);
    pane.show();
    shown.show({&view});
    for (const ZECore::FlowObject &object : view.flow()->getFlowObjects()) {
        view.select({object.getId()});
        // The rows must be those of the new selection before their heights are added up.
        QTest::qWait(20);
        const QTreeWidget &rows = pane.explorer();
        int height = 220; // for the heading and the warnings
        // Rows that are not laid out, such as those below a closed one, have an empty rectangle
        // and add nothing. Ten rows of 24 give a height of 460.
        for (QTreeWidgetItemIterator row(&pane.explorer()); *row; ++row)
            height += rows.visualItemRect(*row).height();
        pane.resize(360, height);
        // The id is part of the name because a type can occur more than once, as the folders do.
        album.take(pane, u"properties-%1-%2"_s.arg(object.getType(), object.getId()));
    }
}

void takeWindow(Album &album, StandIn &server, bool withMoments)
{
    WorkspaceCore core;
    WorkspaceWindow &window = core.window();
    const QFuture<bool> started = core.startUp();
    // A maximized window would not keep the size that is set next.
    window.setWindowState({});
    window.resize(1440, 900);
    (void)QTest::qWaitFor([&] { return started.isFinished(); }, 10000);
    // The order of these tests matters: result() would wait without end for a start that hangs. On
    // failure the questions that the server was asked are printed, up to 2000 characters, to show
    // how far the start came.
    if (!started.isFinished() || !started.result() || core.workspace().flows.flows().isEmpty())
        return void(std::printf("No start: %d %s\n", started.isFinished(), qPrintable(server.asked().join(u" "_s).left(2000))));
    FlowView &view = *core.workspace().flows.flows().first();
    fillFolders(view);
    core.workspace().shown.show({&view});
    view.select({view.flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId()});
    for (const auto &[mode, name] : {std::pair(int(ViewMode::Design), u"window-design"_s),
                                     {ViewMode::Test, u"window-test"_s},
                                     {ViewMode::Run, u"window-run"_s},
                                     {ViewMode::Messages, u"window-messages"_s},
                                     {ViewMode::Statistics, u"window-statistics"_s},
                                     {ViewMode::Users, u"window-users"_s}}) {
        window.setViewMode(mode);
        window.resetView();
        window.canvas().scaleToFit(mode == int(ViewMode::Run));
        QTest::qWait(300);
        album.take(window, name);
    }
    // Comes last, because it changes the view and stops the server for a time.
    if (withMoments)
        takeMoments(album, core, server);
}

// The example flows as a print shop would have them: complete, and with their folders below the home folder.
QList<std::shared_ptr<ZECore::Flow>> printShopFlows()
{
    const QList<std::shared_ptr<ZECore::Flow>> flows = exampleFlows();
    flows.last()->setFlowName(u"Newspaper ads"_s);
    const QMap<QString, QString> values{
        {u"FTPServer"_s, u"ftp.platesetter.example"_s},
        {u"FTPLogin"_s, u"prepress"_s},
        {u"FTPPassword"_s, u"example"_s},
        {u"POP3Server"_s, u"mail.printshop.example"_s},
        {u"POP3Accounts"_s, ZECore::XMLValueProcessor::generateXMLValue(u"accountsdef"_s, QStringList(u"jobs;example"_s))},
        {u"ToAddresses"_s, u"proofs@printshop.example"_s}};
    // Only the first flow is completed, and of the values it gets just those for which an element
    // has the field. The fields are temporary objects here, so this relies on them writing through
    // to the flow.
    for (const ZECore::FlowObject &object : flows.first()->getFlowObjects()) {
        for (const auto &[name, value] : values.asKeyValueRange())
            if (object.hasField(name))
                object.getField(name).setValue(value);
        const QString folder = QDir::homePath() + u"/Proofing/"_s + object.getName();
        // The folder is created for folder elements alone, since mkpath() is not reached for
        // others. Path is set only if the folder exists afterwards: 'Incoming' gets
        // Proofing/Incoming below the home folder.
        if (object.is(ZECore::ElementType::Folder) && QDir().mkpath(folder)) {
            object.getField(u"Path"_s).setValue(folder);
            object.getField(u"Path"_s).setProperty(u"Subtype"_s, u"choosefolder"_s);
        }
    }
    return flows;
}

// The two pictures of the whole window in docs/. They fill folders below $HOME, so give the program an empty one.
void takeDocumentation(Album &album)
{
    StandIn server(printShopFlows());
    LogFile log;
    writeLog(log);
    // The answers are set before the start, so that the program's first questions already get
    // them.
    server.setAnswer(u"GetDatabase"_s, log.path());
    tellOfWork(server);
    WorkspaceCore core;
    WorkspaceWindow &window = core.window();
    window.setWindowState({});
    window.resize(1440, 900);
    const QFuture<bool> started = core.startUp();
    if (!QTest::qWaitFor([&] { return started.isFinished(); }, 30000))
        return void(std::printf("No start\n"));
    FlowView &view = *core.workspace().flows.flows().first();
    // Fewer but larger jobs than fillFolders() makes: id 4 gets two, of 1.23 and 4.1 million
    // bytes.
    for (const BackingFolderInfo &folder : view.backingFolders())
        for (int i = 0; i < folder.elementId.toInt() * 5 % 9; ++i)
            if (QFile job(folder.folderPath + u'/' + jobName(i)); job.open(QIODevice::WriteOnly))
                job.resize((i * 7 + 3) * 410000);
    core.workspace().shown.show({&view});
    const ZECore::FlowObject first = view.flow()->getFlowObjects(ZECore::ElementType::Folder).first();
    view.select({first.getId()});
    // Sends the canvas's own signal, as if someone had chosen the folder there, so that what
    // listens to it follows.
    emit window.canvas().folderChosen(first.getFolderPath());
    window.canvas().scaleToFit(true);
    QTest::qWait(1500);
    album.take(window, u"designer"_s);

    // The second picture is dark. The open window has to take over the new palette.
    GuiLib::usePalette(true);
    view.select({});
    core.workspace().activation.startFlows(server.flowIds());
    window.setViewMode(ViewMode::Run);
    QTest::qWait(5000);
    album.take(window, u"designer-run"_s);
}

// The sample flows that docs/everyday-jobs.md explains, each under the name of its package.
void takeEverydayJobs(Album &album)
{
    constexpr QSize size(640, 270);
    constexpr qreal density = 2;
    OstrelConnection connection;
    for (const QString &name : {u"Hot folder to press"_s, u"Orders by customer"_s, u"Proof approval"_s}) {
        // The samples are looked up beside the program. If one is missing, those after it are not
        // taken either.
        const auto flow = flowInPackage(QCoreApplication::applicationDirPath() + u"/samples/flows/"_s + packageFileOf(name));
        if (!flow)
            return void(std::printf("No flow '%s'\n", qPrintable(name)));
        FlowView view(flow->freeze(), {}, connection);
        // The name of the flow becomes that of the picture: "Orders by customer" gives
        // orders-by-customer.
        album.save(thumbnailOf(view, size, density), name.toLower().replace(u' ', u'-'));
    }
}

// Shows the program with a server that was given no flows. It has to run before the other
// photographs, while the home folder is still untouched.
void takeFirstStart(Album &album)
{
    StandIn server;
    WorkspaceCore core;
    const QFuture<bool> started = core.startUp();
    core.window().setWindowState({});
    core.window().resize(1440, 900);
    (void)QTest::qWaitFor([&] { return started.isFinished(); }, 10000);
    core.window().setViewMode(int(ViewMode::Design));
    core.window().resetView();
    // The dialogs are taken first and then the window itself.
    album.takeDialogs(u"first-start-wizard"_s);
    album.take(core.window(), u"first-start"_s);
}

} // namespace

int main(int argc, char **argv)
{
    const QTemporaryDir home; // as after an installation, and nobody's settings change
    qputenv("NEVARO_ROOT", QFile::encodeName(home.path()));
    QApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    GuiLib::applyLook(application);
    Album album(application.arguments().value(1, u"."_s));
    // The pictures for the documentation are a separate job: none of the others are taken with
    // them.
    if (application.arguments().contains(u"--docs"_s)) {
        takeEverydayJobs(album);
        takeDocumentation(album);
        return 0;
    }
    const bool takesOnlyEditors = application.arguments().contains(u"--editors"_s);
    if (!takesOnlyEditors)
        takeFirstStart(album);
    // Everything is taken twice. The suffix keeps the dark round from using the names of the light
    // one: window-design and window-design-dark.
    for (const bool dark : {false, true}) {
        GuiLib::usePalette(dark);
        album.setSuffix(dark ? u"-dark"_s : QString());
        takeEditors(album);
        takeFilledPanes(album);
        if (takesOnlyEditors)
            continue;
        // Each round has its own server and log, so the second does not depend on what the first
        // has changed.
        StandIn server(exampleFlows());
        LogFile log;
        writeLog(log);
        server.setAnswer(u"GetDatabase"_s, log.path());
        tellOfWork(server);
        // With --window the moments are left out, and further down the gallery, the icons, the
        // canvas and the messages.
        takeWindow(album, server, !application.arguments().contains(u"--window"_s));
        takePreferences(album);
        takeProperties(album);
        for (const auto &[name, dialog] : shellDialogs()) {
            dialog->show();
            album.take(*dialog, name);
        }
        if (application.arguments().contains(u"--window"_s))
            continue;
        const auto gallery = widgetGallery();
        gallery->show();
        album.take(*gallery, u"gallery"_s);
        // A widget gets the keyboard focus only in the active window.
        gallery->activateWindow();
        for (auto *button : gallery->findChildren<QAbstractButton *>())
            if (button->text() == "OK"_L1 || button->text() == "Strip unique name"_L1) {
                button->setFocus(Qt::BacktabFocusReason);
                // Goes one widget on with Tab and back with Shift+Tab, so that the focus reaches
                // the button by keyboard, as the photograph is meant to show. The second key goes
                // to whatever has the focus after the first.
                QTest::keyClick(button, Qt::Key_Tab);
                QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab, Qt::ShiftModifier);
                // The first two letters tell the two pictures apart: "ok" and "st".
                album.take(*gallery, u"gallery-keyboard-"_s + button->text().left(2).toLower());
            }
        album.save(iconSheet(application.devicePixelRatio()), u"icons"_s);
        takeCanvas(album, server);
        takeMessages(album, server);
    }
    return 0;
}
