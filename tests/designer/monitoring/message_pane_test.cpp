#include "designer/monitoring/message_pane.h"

#include "corekit/files/job_name.h"
#include "corekit/xml/xml_node.h"
#include "designer/monitoring/log_file.h"
#include "designer/monitoring/message_export.h"
#include "designer/monitoring/message_model.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/menu_key.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QScrollBar>
#include <QTableView>
#include <QTest>
#include <QToolButton>
#include <QTranslator>

using namespace Qt::StringLiterals;
using GuiLib::MessagePane;

namespace {

constexpr int typeColumn = 1;
constexpr int jobColumn = 6;
constexpr int messageColumn = 7;

// The pane as somebody has it before him.
class ShownMessages
{
public:
    explicit ShownMessages(const QString &database)
    {
        // Set before open(), so that the pane finds the path as soon as it asks.
        m_server.setAnswer(u"GetDatabase"_s, database);
        open();
    }

    void open()
    {
        // The new pane is constructed before the assignment destroys the old one. What the old
        // pane would store only on its destruction comes too late for the new one.
        m_pane = std::make_unique<MessagePane>(1, m_connection);
        m_pane->resize(1000, 400);
        m_pane->show();
    }
    void resize(int width)
    {
        m_pane->resize(width, 400);
        const QString key = u"Workspace/Headers/MessagePane1"_s;
        QCoreApplication::processEvents();
        // Returns once the saved header state equals the one on screen, so a pane opened next
        // starts from these widths.
        EXPECT_TRUE(waitFor([&] { return GuiLib::readDesignerSetting(key) == table()->horizontalHeader()->saveState(); }));
    }
    void lookAgain() // what happens every few seconds
    {
        // Showing the pane makes it look at the log at once, which spares the test the wait for
        // the next regular look.
        m_pane->hide();
        m_pane->show();
    }
    // Replaces the whole text but presses no Return, which filters without adding to the
    // remembered entries.
    void type(int column, const QString &text) { field(column)->setEditText(text); }
    void press() { button()->click(); }

    // Widgets are found by object name, and a renamed one yields a null pointer here.
    QComboBox *field(int column) { return m_pane->findChild<QComboBox *>(u"filter%1"_s.arg(column)); }
    QPushButton *button() { return m_pane->findChild<QPushButton *>(u"searchAll"_s); }
    QToolButton *noticeButton() { return m_pane->findChild<QToolButton *>(u"emptyButton"_s); }
    QTableView *table() { return m_pane->findChild<QTableView *>(u"messages"_s); }
    QString status() { return m_pane->findChild<QLabel *>(u"status"_s)->text(); }
    QString notice() { return m_pane->findChild<QLabel *>(u"emptyText"_s)->text(); }
    int rows() { return table()->model()->rowCount(); }
    QString text(int row, int column) { return table()->model()->index(row, column).data().toString(); }
    StandIn &server() { return m_server; }

private:
    StandIn m_server;
    OstrelConnection m_connection;
    // Declared last and so destroyed first, while the connection that it was given still exists.
    std::unique_ptr<MessagePane> m_pane;
};

} // namespace

TEST(MessagePane, ShowsTheNewestOnTopAndFollowsTheLog)
{
    LogFile log;
    ASSERT_TRUE(log.write(
        {{.text = u"Moved job"_s, .file = ZECore::JobName::make(ZECore::JobName::prefixFor(7), u"a.pdf"_s), .minutesAgo = 3},
         {.text = u"Cannot <b>read</b>"_s, .type = u"error"_s},
         {.text = u"half done"_s, .type = u"progress"_s}})); // belongs to the progress pane
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 2; }));
    // Markup in a message is shown as plain characters, not rendered.
    EXPECT_EQ(pane.text(0, messageColumn), u"Cannot <b>read</b>"_s);
    EXPECT_EQ(pane.text(0, typeColumn), u"Error"_s);
    EXPECT_EQ(pane.text(1, jobColumn), u"a.pdf"_s);
    EXPECT_TRUE(pane.status().startsWith(u"Showing 2 messages out of 2 since "_s)) << qPrintable(pane.status());

    ASSERT_TRUE(log.write(1, u"Later"_s));
    pane.lookAgain();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 3 && pane.text(0, messageColumn) == u"Later"_s; }));

    ASSERT_TRUE(log.clear());
    pane.lookAgain();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 0 && pane.notice() == u"There are no messages yet."_s; }));
    // The old log had reached id 4 and the new one starts at 1. A pane that asked just for ids
    // above the last one seen would stay empty.
    log.replace(); // its ids begin anew
    ASSERT_TRUE(log.write(1, u"Another log"_s));
    pane.lookAgain();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 1; }));
}

TEST(MessagePane, ShowsALogThatIsReadMoreSlowlyThanItIsAskedFor)
{
    LogFile log;
    ASSERT_TRUE(log.write(7000, u"Old"_s));
    GuiLib::MessageModel messages;
    messages.setDatabase(log.path());
    // Each poll asks again while the previous read may still be running. If a new request threw
    // the running one away, the 7,000 rows would never arrive.
    EXPECT_TRUE(waitFor([&] {
        messages.refresh();
        return messages.rowCount() == 7000;
    }));
}

// A busy window asks again before it has seen the answer.
TEST(MessagePane, ShowsEachMessageOnce)
{
    LogFile log;
    ASSERT_TRUE(log.write(1, u"Old"_s));
    GuiLib::MessageModel messages;
    messages.setDatabase(log.path());
    const auto shows = [&](const QString &last) {
        messages.refresh();
        // The model itself keeps the newest message last. While it is empty the index is invalid
        // and its text empty, so the check is simply false.
        return messages.index(messages.rowCount() - 1, messageColumn).data().toString().startsWith(last);
    };
    ASSERT_TRUE(waitFor([&] { return shows(u"Old"_s); }));
    ASSERT_TRUE(log.write(1, u"New"_s));
    // Asks for 100 ms without returning to the event loop in between, so answers may pile up
    // unseen. If each of them were appended, New would appear more than once and the final count
    // would exceed 3.
    for (const QDeadlineTimer busy(100); !busy.hasExpired();)
        messages.refresh();
    ASSERT_TRUE(waitFor([&] { return shows(u"New"_s); }));
    ASSERT_TRUE(log.write(1, u"Last"_s));
    ASSERT_TRUE(waitFor([&] { return shows(u"Last"_s); }));
    EXPECT_EQ(messages.rowCount(), 3);
}

TEST(MessagePane, StaysOnItsRowsWhileMessagesComeIn)
{
    LogFile log;
    // Newest on top puts 200 messages above Here, so it is row 200 of 401.
    ASSERT_TRUE(log.write(200, u"Old"_s) && log.write(1, u"Here"_s) && log.write(200, u"Old"_s));
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.table()->verticalScrollBar()->maximum() > 300; }));
    pane.table()->scrollTo(pane.table()->model()->index(200, 0), QTableView::PositionAtTop);
    const auto topText = [&] { return pane.table()->indexAt(QPoint(1, 1)).siblingAtColumn(messageColumn).data().toString(); };
    ASSERT_EQ(topText(), u"Here"_s);
    // Far wider than the pane's 1000 pixels, so that there is something to scroll across.
    pane.table()->horizontalHeader()->resizeSection(messageColumn, 3000);
    QScrollBar *across = pane.table()->horizontalScrollBar();
    ASSERT_TRUE(waitFor([&] { return across->maximum() > 1500; }));
    across->setValue(1500);
    ASSERT_TRUE(log.write(50, u"New"_s));
    pane.lookAgain();
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 451; }));
    // The 50 new rows push Here from row 200 to 250; the view has to move with it, and without
    // jumping back to the left.
    EXPECT_EQ(topText(), u"Here"_s);
    EXPECT_EQ(across->value(), 1500);
}

TEST(MessagePane, NarrowsWhatIsShownAndSearchesTheWholeLogForMore)
{
    LogFile log;
    // 30,002 messages, of which the pane first holds the newest 7,000: Needle two and 6,999 times
    // Hay. Needle one is the oldest and needs the search.
    ASSERT_TRUE(log.write({{.text = u"Needle one"_s}}) && log.write(30000, u"Hay"_s) && log.write({{.text = u"Needle two"_s}}));
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 7000; }));
    EXPECT_FALSE(pane.button()->isEnabled());
    EXPECT_EQ(pane.button()->toolTip(), u"To enable searching, enter search terms in the filter fields at the top"_s);
    EXPECT_EQ(pane.field(messageColumn)->accessibleName(), u"Message"_s);

    pane.type(messageColumn, u"needle"_s);
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 1; }));
    pane.press();
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 2 && pane.button()->text() == u"Search all"_s; }));
    // The search has been through the whole log, so pressing again could bring nothing more.
    EXPECT_FALSE(pane.button()->isEnabled());
    EXPECT_TRUE(pane.status().startsWith(u"Showing 2 messages out of 30,002 since "_s)) << qPrintable(pane.status());

    ASSERT_TRUE(log.write({{.text = u"Needle three"_s}}));
    pane.lookAgain();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 3; }));
    pane.type(messageColumn, u"needle hay"_s);             // either word
    EXPECT_TRUE(waitFor([&] { return pane.rows() > 3; })); // the newest again: the search was for less
    // Matches two and three but not one.
    pane.type(messageColumn, u"\"needle t\""_s);
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 2; }));
    pane.type(messageColumn, u"needle"_s);
    // Needle one lies far below the newest messages, so the third row shows that the results of
    // the earlier search were kept.
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 3; }));
    pane.type(messageColumn, u"pin"_s);
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 0 && pane.button()->isEnabled(); }));
    pane.press();
    EXPECT_TRUE(waitFor([&] { return pane.status().startsWith(u"Showing 0 messages out of 30,003 since "_s); }));

    // More than the pane reads at once, as after a night in another view.
    ASSERT_TRUE(log.write({{.text = u"Pin"_s}}) && log.write(20000, u"Hay"_s));
    pane.lookAgain();
    ASSERT_TRUE(waitFor([&] { return pane.button()->isEnabled(); }));
    pane.press();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 1; }));
}

TEST(MessagePane, KeepsTheKeyboardWhenTheButtonInItGoes)
{
    LogFile log;
    ASSERT_TRUE(log.write(3, u"Hay"_s));
    ShownMessages pane(log.path());
    pane.type(messageColumn, u"pin"_s);
    ASSERT_TRUE(waitFor([&] { return pane.notice() == u"No message matches."_s; }));
    pane.noticeButton()->setFocus();
    // Space presses the button, which clears the filter. The rows return and the notice disappears
    // together with its button, so the focus has to go to the table and not get lost.
    QTest::keyClick(pane.noticeButton(), Qt::Key_Space);
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 3; }));
    EXPECT_TRUE(pane.table()->hasFocus());
}

TEST(MessagePane, TheResultsOfASearchGoOnWithoutAGap)
{
    LogFile log;
    ASSERT_TRUE(log.write({{.text = u"Needle one"_s}}) && log.write(100, u"Hay"_s));
    GuiLib::MessageModel messages;
    const GuiLib::MessageRows rows(messages, nullptr);
    messages.setDatabase(log.path());
    messages.refresh();
    ASSERT_TRUE(waitFor([&] { return rows.rowCount() == 101; }));
    // The texts stand in column order; the eighth is the message.
    messages.setFilter(GuiLib::LogFilter({{{}, {}, {}, {}, {}, {}, {}, u"needle"_s}}));
    messages.searchOrAbort();
    ASSERT_TRUE(waitFor([&] { return messages.state() == GuiLib::MessageModel::State::Found; }));
    ASSERT_TRUE(log.write({{.text = u"Needle two"_s}}));
    // Each batch is below the 7,000 of a first read, but together they exceed it. Both needles
    // must survive that: Needle one from the search, Needle two from the reading since. In the end
    // the log holds 101 + 1 + 3 * 6,000 = 18,102 messages.
    for (int hour = 1; hour <= 3; ++hour) {
        ASSERT_TRUE(log.write(6000, u"Hay"_s));
        const QFuture<void> looking = messages.refresh();
        ASSERT_TRUE(waitFor([&] { return looking.isFinished(); }));
        EXPECT_EQ(rows.rowCount(), 2) << "after hour " << hour;
    }
    EXPECT_TRUE(messages.statusText(2).startsWith(u"Showing 2 messages out of 18,102 since "_s));
}

TEST(MessagePane, SaysWhatIsWrongAndGoesOnWhenItIsRight)
{
    LogFile log;
    ASSERT_TRUE(log.write(1, u"There"_s));
    ShownMessages pane(u"/nowhere/log.db"_s);
    EXPECT_TRUE(waitFor([&] { return pane.notice() == u"The log messages cannot be read."_s; }));
    EXPECT_TRUE(pane.status().startsWith(u"Error loading messages: "_s)) << qPrintable(pane.status());
    // SQLite can create a missing file when it opens one; looking at a log must not leave anything
    // behind.
    EXPECT_FALSE(QFile::exists(u"/nowhere"_s));
    pane.server().setAnswer(u"GetDatabase"_s, log.path()); // the application data have moved
    // The pane has to ask the server for the path again and not stay with the one that failed.
    pane.lookAgain();
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 1; }));
}

TEST(MessagePane, AFailedSearchIsToldUntilSomethingElseIsWanted)
{
    LogFile log;
    ASSERT_TRUE(log.write(20000, u"Hay"_s));
    // The damage lies in the middle of the file. The newest 7,000 messages are near its end and
    // can still be read, whereas a search of the whole log runs into it.
    log.damage();
    GuiLib::MessageModel messages;
    messages.setDatabase(log.path());
    messages.refresh();
    ASSERT_TRUE(waitFor([&] { return messages.rowCount() == 7000; }));
    messages.setFilter(GuiLib::LogFilter({{{}, {}, {}, {}, {}, {}, {}, u"needle"_s}}));
    messages.searchOrAbort();
    // The state is Found even though the search failed; the failure shows in the status text and
    // in hasAll().
    ASSERT_TRUE(waitFor([&] { return messages.state() == GuiLib::MessageModel::State::Found; }));
    // A later look that works must not wipe out the error of the search.
    const QFuture<void> lookingAgain = messages.refresh();
    ASSERT_TRUE(waitFor([&] { return lookingAgain.isFinished(); }));
    EXPECT_TRUE(messages.statusText(0).startsWith(u"Searching error: "_s)) << qPrintable(messages.statusText(0));
    EXPECT_FALSE(messages.hasAll());
}

TEST(MessagePane, RemembersWhatWasTypedAndCopiesRowsAndFields)
{
    LogFile log;
    ASSERT_TRUE(log.write({{.text = u"One"_s, .element = u"In"_s}, {.text = u"Two"_s, .element = u"Out"_s}}));
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 2; }));
    pane.type(messageColumn, u"two"_s);
    // Return is what puts the text among the remembered entries, checked below as item 1.
    QTest::keyClick(pane.field(messageColumn)->lineEdit(), Qt::Key_Return);
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 1; }));
    pane.open(); // the next day
    EXPECT_TRUE(waitFor([&] { return pane.rows() == 1; }));
    EXPECT_EQ(pane.field(messageColumn)->currentText(), u"two"_s);
    EXPECT_EQ(pane.field(messageColumn)->itemText(1), u"two"_s);
    pane.type(messageColumn, {});
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 2; }));

    pane.table()->setCurrentIndex(pane.table()->model()->index(0, messageColumn));
    QTest::keySequence(pane.table(), QKeySequence::Copy);
    // The newest message is row 0. The current field is copied, without Out from the same row.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), u"Two"_s);
}

TEST(MessagePane, BeginsWithErrorsAlsoAfterTheLanguageHasChanged)
{
    struct German : QTranslator
    {
        QString translate(const char *, const char *text, const char *, int) const override
        {
            // For a null string Qt falls back to the source text, so nothing but Error changes.
            return text == "Error"_L1 ? u"Fehler"_s : QString();
        }
        // A QTranslator without a loaded file calls itself empty, and installing an empty one
        // counts as a failure.
        bool isEmpty() const override { return false; }
    };
    const StandIn server;
    OstrelConnection connection;
    const auto typesShown = [&connection] {
        const MessagePane pane(3, connection);
        // Waits until the pane has stored its filter. The second pane thus starts from what the
        // first one stored in English, and still has to show the German word.
        EXPECT_TRUE(waitFor([] { return GuiLib::readDesignerSetting(u"MessagePane3/filter1"_s).isValid(); }));
        return pane.findChild<QComboBox *>(u"filter1"_s)->currentText();
    };
    EXPECT_EQ(typesShown(), u"Error"_s);
    German german;
    QCoreApplication::installTranslator(&german);
    EXPECT_EQ(typesShown(), u"Fehler"_s);
}

TEST(MessagePane, TheMenuKeyOpensTheMenuOfTheFirstRow)
{
    LogFile log;
    ASSERT_TRUE(log.write(1, u"One"_s));
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 1; }));
    // Has to exist while the key is pressed, since it is what listens on the application.
    const GuiLib::MenuKey menuKey(qApp);
    pane.table()->setCurrentIndex(pane.table()->model()->index(0, messageColumn));
    QTest::keyClick(pane.table(), Qt::Key_F10, Qt::ShiftModifier);
    // Null when no popup is open or when the popup is no menu; the assertion below covers both.
    const auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    EXPECT_EQ(menu->actions().first()->text().remove(u'&'), u"Copy text"_s);
}

TEST(MessagePane, KeepsTheMessageInSightUntilWidthsAreChosen)
{
    LogFile log;
    ShownMessages pane(log.path());
    QHeaderView *header = pane.table()->horizontalHeader();
    pane.resize(740);
    // Of the pane's 740 pixels, about 100 are left for the message.
    EXPECT_LT(header->sectionViewportPosition(messageColumn), 640);
    // An odd width that automatic sizing is unlikely to arrive at by itself.
    header->resizeSection(jobColumn, 321); // as dragging does
    // The width stays the same; the call is made for its wait, so that 321 is stored before the
    // pane is opened anew.
    pane.resize(740);
    pane.open();
    // open() has destroyed the old table, and the earlier pointer with it.
    header = pane.table()->horizontalHeader();
    pane.resize(740);
    EXPECT_EQ(header->sectionSize(jobColumn), 321);
}

TEST(MessagePane, AWrappedMessageIsNoHigherThanThePane)
{
    LogFile log;
    // 48,000 characters, which wrap to far more lines than a pane 400 pixels high can show.
    ASSERT_TRUE(log.write(1, u"The plate setter has answered with a long text. "_s.repeated(1000)));
    GuiLib::writeDesignerSetting(u"MessagePane1/WrapText"_s, true);
    ShownMessages pane(log.path());
    ASSERT_TRUE(waitFor([&] { return pane.rows() == 1 && pane.table()->rowHeight(0) > 100; }));
    EXPECT_EQ(pane.table()->rowHeight(0), pane.table()->viewport()->height());
    // Other tests open pane 1 as well and would find wrapping switched on.
    GuiLib::writeDesignerSetting(u"MessagePane1/WrapText"_s, false);
}

TEST(MessageExport, WritesWhatIsShownAsItIsShown)
{
    LogFile log;
    ASSERT_TRUE(
        log.write({{.text = u"Moved <job>\nto Done"_s, .element = u"In"_s}, {.text = u"Hidden"_s}, {.text = u"Moved on"_s}}));
    GuiLib::MessageModel messages;
    GuiLib::MessageRows rows(messages, nullptr);
    // Descending puts the newest first, so the oldest message, Moved <job>, becomes the second
    // child. Hidden is filtered out and must not be exported.
    rows.sort(0, Qt::DescendingOrder);
    messages.setDatabase(log.path());
    messages.refresh();
    GuiLib::LogFilter::Texts typed;
    typed.back() = u"moved"_s;
    messages.setFilter(GuiLib::LogFilter(typed));
    ASSERT_TRUE(waitFor([&] { return rows.rowCount() == 2; }));
    const auto list = ZECore::XmlNode::parse(GuiLib::messagesAsXml(rows));
    ASSERT_TRUE(list && list->name == u"message-list"_s && list->children.size() == 2);
    const ZECore::XmlNode &moved = list->children[1];
    // Escaping has to survive the round trip, and the line break stays, unlike in the single line
    // that a filter looks at.
    EXPECT_EQ(moved.text, u"Moved <job>\nto Done"_s);
    EXPECT_EQ(moved.attribute(u"type"_s) + u'/' + moved.attribute(u"localized-type"_s) + u'/' + moved.attribute(u"element"_s),
              u"info/Info/In"_s);
    // The log holds no user for this message, so the attribute is left out and the given default
    // comes back.
    EXPECT_EQ(moved.attribute(u"user"_s, u"none"_s), u"none"_s);
}
