#include "designer/connection/request_collector.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/connection/watchdog_connection.h"
#include "designer/shell/server_stop.h"
#include "designer/stand_in/stand_in.h"
#include "env/env_manager.h"
#include "platform/single_instance.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPushButton>
#include <QSignalSpy>
#include <QTest>

using namespace Qt::StringLiterals;

namespace {

// isFinished() is asked again after the wait, because result() would block on a future that is
// still open. A cancelled future is finished too, but may have no result, hence the other two
// checks. EXPECT_TRUE on the optional only tells that an answer came; to check a bool answer,
// compare with true.
template<class T>
std::optional<T> answerOf(QFuture<T> future)
{
    waitFor([&] { return future.isFinished(); });
    return future.isFinished() && !future.isCanceled() && future.resultCount() ? std::optional<T>(future.result()) : std::nullopt;
}

// A server that is done with one request after two seconds, and with the others a second later.
class OneAfterTheOther : public RequestCollector
{
public:
    using RequestCollector::RequestCollector;
    // Done here and not left to the base: once this body has ended, virtual calls no longer reach
    // the overrides below, and m_time is gone.
    ~OneAfterTheOther() override { shutDown(); }

protected:
    bool sendRequestXml(const QString &, QString &) override
    {
        // Sending again restarts the clock, so the times count from the latest request.
        m_time.start();
        return true;
    }
    bool checkRequestsStatus(const QList<int> &ids, QString &answer) override
    {
        answer = u"<StatusList>"_s;
        for (const int id : ids) {
            // The first is judged anew for the list of each call. Asked for 7 and 8 after 2.5
            // seconds, it reports state 4 for 7 and 3 for 8; asked for 8 alone, it would report 4.
            const bool isDone = m_time.hasExpired(id == ids.first() ? 2000 : 3000);
            answer += u"<Request Id='%1'><Status State='%2'/></Request>"_s.arg(id).arg(isDone ? 4 : 3);
        }
        answer += u"</StatusList>"_s;
        return true;
    }

private:
    QElapsedTimer m_time;
};

} // namespace

TEST(Connection, AnswersInTheOrderOfAsking)
{
    StandIn server;
    OstrelConnection connection;
    // Both calls are under way before either is waited for, or the order would come from the test
    // itself.
    const auto id = connection.getUniqueId();
    const auto scan = connection.scanNow(u"12"_s, u"3 \u00fc\x01"_s);
    EXPECT_EQ(answerOf(id), u"1"_s);
    EXPECT_EQ(answerOf(scan), true);
    EXPECT_EQ(server.asked().first(), u"GetUniqueId"_s);
    // Only the start is compared: the umlaut must arrive whole, while the control character at the
    // end of the text is left open.
    EXPECT_TRUE(server.asked().last().startsWith(u"ScanNow 12 3 \u00fc"_s));
}

TEST(Connection, CancelEndsACallThatIsNeverAnswered)
{
    StandIn server;
    server.swallow(u"RemoveFlow"_s);
    OstrelConnection connection;
    const auto removal = connection.removeFlow(u"1"_s);
    const auto next = connection.stopFlow(u"1"_s);
    const auto poll = connection.getProgressInfo();
    // The abort has to meet a removal that the server has already received, not one that still
    // waits to be sent.
    ASSERT_TRUE(waitFor([&] { return server.wasAsked(u"RemoveFlow 1"_s); }));
    EXPECT_TRUE(answerOf(connection.getServerStatus())) << "a long call is no lost connection";
    connection.abort();
    EXPECT_FALSE(answerOf(removal));
    EXPECT_FALSE(answerOf(next)) << "work that waited behind it goes too";
    EXPECT_TRUE(answerOf(poll)) << "what polls goes on";
    EXPECT_FALSE(connection.isRequestPending());
}

// A list that opened before can't be left otherwise.
TEST(Connection, WhileTheWindowIsHeldTheListsOfDialogsAnswer)
{
    StandIn server;
    OstrelConnection connection;
    ServerOperationDialog dialog(connection);
    QWidget window;
    QDialog question;
    // Gives back the popup that is active after opening, or null if the list was kept from
    // opening.
    const auto open = [](QWidget &parent) {
        auto *list = new QComboBox(&parent);
        list->addItems({u"one"_s, u"two"_s});
        parent.show();
        list->showPopup();
        return QApplication::activePopupWidget();
    };
    ASSERT_TRUE(open(window));
    const auto hold = dialog.hold(u"deleting flow"_s);
    // Taking the hold has to close the list that was open in the window.
    EXPECT_FALSE(QApplication::activePopupWidget());
    const QWidget *list = open(question);
    ASSERT_TRUE(list);
    // Sent to the window, not to the widget, so that the key takes the way of real input and
    // passes the filters on it.
    QTest::keyClick(list->windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(QApplication::activePopupWidget());

    QLineEdit field(&question);
    field.setCompleter(new QCompleter({u"one"_s}, &field));
    field.show();
    field.setFocus();
    QTest::keyClick(question.windowHandle(), Qt::Key_O);
    ASSERT_TRUE(QApplication::activePopupWidget());
    // The first key went to the dialog and opened the completer's list. The second goes to that
    // list's window and must still reach the field, which makes "on" of the two.
    QTest::keyClick(QApplication::activePopupWidget()->windowHandle(), Qt::Key_N);
    EXPECT_EQ(field.text(), "on");
}

TEST(Connection, ASilentOrMissingServerEndsWithTheConnection)
{
    StandIn server;
    server.swallow(u"GetUIXml"_s);
    // Declared outside the block so that it outlives the connection it came from.
    QFuture<QString> open;
    {
        OstrelConnection connection;
        open = connection.getUIXml();
        ASSERT_TRUE(waitFor([&] { return server.wasAsked(u"GetUIXml"_s); }));
    }
    // Not waited for: the destructor must have ended the call by the time it returns, or whoever
    // holds the future would wait for good.
    EXPECT_TRUE(open.isFinished() && open.isCanceled());
    server.stopListening();
    OstrelConnection nobody;
    EXPECT_FALSE(answerOf(nobody.getServerStatus()));
}

TEST(Connection, RequestsEndWithASilentServer)
{
    StandIn server;
    server.swallow(u"SendDesignerRequest"_s);
    OstrelConnection connection;
    ServerOperationDialog dialog(connection);
    // On the heap, so that reset() can run the destructor between the two looks at the clock.
    auto requests = std::make_unique<RequestCollector>(connection, dialog);
    requests->saveMessage(u"lost"_s, {});
    // Without this wait the collector might be destroyed before its request is out, and there
    // would be no silent server to wait for.
    ASSERT_TRUE(waitFor([&] { return server.timesAsked(u"SendDesignerRequest"_s) == 1; }));
    QElapsedTimer time;
    time.start();
    requests.reset();
    EXPECT_LT(time.elapsed(), 5000);
}

TEST(Connection, WatchdogAnswersItsOrders)
{
    StandIn server;
    WatchdogConnection watchdog;
    EXPECT_EQ(answerOf(watchdog.ensureRunning()), true);
    EXPECT_EQ(answerOf(watchdog.restartWatchedProcesses()), true);
    // The whole list is compared, so a second ping or any other extra request fails the test as
    // well.
    EXPECT_EQ(server.asked(), (QStringList{u"Ping"_s, u"RestartWatchedProcesses"_s}));
}

// The old one answers until it exits, and the system may hide its process.
TEST(Connection, ARestartIsDoneWhenAnotherServerAnswers)
{
    StandIn server;
    OstrelConnection connection;
    WatchdogConnection watchdog;
    ServerOperationDialog dialog(connection);
    Pictora::ServerStop stop(connection, watchdog, dialog);
    const QFuture<bool> restart = stop.restartServer(u"restarting processing"_s);
    // A second status request shows that the first answer, which came from the server still
    // running, didn't end the restart.
    ASSERT_TRUE(waitFor([&] { return server.timesAsked(u"GetServerStatus"_s) > 1; }));
    EXPECT_FALSE(restart.isFinished());
    const QString folder = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    // From here on the test itself holds the instance of that service name and data folder, and so
    // passes for the new server. It has to live until the restart is answered.
    const platform::SingleInstance another(ZECore::EnvManager::getServiceName(),
                                           folder + u'/' + ZECore::EnvManager::storageCompany());
    EXPECT_EQ(answerOf(restart), true);
}

TEST(ServerOperation, KeepsClicksFromAllButDialogs)
{
    OstrelConnection nobody;
    ServerOperationDialog dialog(nobody);
    QPushButton button;
    bool isClicked = false;
    QObject::connect(&button, &QPushButton::clicked, [&] { isClicked = true; });
    const auto click = [](const QWidget &widget) { // as the system tells it: to the window
        QTest::mouseClick(widget.window()->windowHandle(), Qt::LeftButton, {},
                          widget.mapTo(widget.window(), widget.rect().center()));
    };
    // Needed before the first click, as windowHandle() is null until the widget has a window of
    // its own.
    button.show();
    {
        // The end of this block gives the lease back, and the same click that was lost inside must
        // then arrive.
        const ZECore::Lease hold = dialog.hold(u"deleting flow"_s);
        dialog.show();
        click(button);
        EXPECT_FALSE(isClicked);
        click(*dialog.findChild<QPushButton *>());
        EXPECT_TRUE(dialog.wasCancelled());
    }
    click(button);
    EXPECT_TRUE(isClicked);
}

TEST(ServerOperation, OnlyEscapeCancelsIt)
{
    OstrelConnection nobody;
    ServerOperationDialog dialog(nobody);
    const ZECore::Lease hold = dialog.hold(u"deleting flow"_s);
    dialog.show();
    ASSERT_TRUE(waitFor([&] { return QApplication::activeWindow() == &dialog; }));
    // Space presses a focused button and Return a dialog's default one, so by Qt's own habits both
    // could cancel. The expected results are false, false, true.
    for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Return, Qt::Key_Escape}) {
        QTest::keyClick(dialog.windowHandle(), key);
        EXPECT_EQ(dialog.wasCancelled(), key == Qt::Key_Escape) << key;
    }
}

TEST(ServerOperation, CancelEndsNoWorkBesideTheOperation)
{
    OstrelConnection nobody;
    ServerOperationDialog dialog(nobody);
    const QSignalSpy aborted(&dialog, &ServerOperationDialog::abortRequest);
    // Shows the progress of a request that isn't the held operation, then clicks the dialog's
    // button.
    const auto cancel = [&] {
        dialog.showRequestProgress(u"activating flow 'Jobs'"_s, {}, false);
        dialog.findChild<QPushButton *>()->click();
    };
    // Under the lease the click only marks the operation as cancelled and the count of aborts
    // stays 0. After release() the same click asks for an abort, which makes it 1.
    ZECore::Lease hold = dialog.hold(u"exporting flow"_s);
    cancel();
    EXPECT_TRUE(dialog.wasCancelled());
    EXPECT_EQ(aborted.count(), 0);
    hold.release();
    cancel();
    EXPECT_EQ(aborted.count(), 1);
}

TEST(ServerOperation, OffersCancelUntilTheLastRequestIsDone)
{
    OstrelConnection nobody;
    ServerOperationDialog dialog(nobody);
    // Declared last because it works with the connection and the dialog, and so must be destroyed
    // before them.
    OneAfterTheOther requests(nobody, dialog);
    const auto answers = requests.importFlows({u"a.sflow"_s, u"b.sflow"_s});
    ASSERT_TRUE(waitFor([&] { return answers.first().isFinished(); }));
    EXPECT_FALSE(answers.last().isFinished());
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_TRUE(waitFor([&] { return !dialog.isVisible(); }));
    // Not waited for: the dialog may vanish only when the second answer is in.
    EXPECT_TRUE(answers.last().isFinished());
}
