/*
 * Moves the focus with Tab through three lists and looks for a child widget named focusMark, which
 * only the list without a frame may get.
 */
#include "designer/widgets/focus_mark.h"

#include "support/wait.h"

#include <gtest/gtest.h>

#include <QListWidget>
#include <QTest>
#include <QVBoxLayout>

TEST(FocusMark, StandsOnlyAroundWhatHasNoFrameOfItsOwn)
{
    const GuiLib::FocusMark mark(qApp);
    QWidget window;
    QVBoxLayout column(&window);
    QListWidget first;
    QListWidget framed;
    QListWidget bare;
    bare.setFrameShape(QFrame::NoFrame);
    for (QListWidget *list : {&first, &framed, &bare})
        column.addWidget(list);
    window.show();
    window.activateWindow();
    // The first list only serves as the start, so that both lists under test receive the focus by
    // the Tab key.
    first.setFocus();
    ASSERT_TRUE(waitFor([&] { return first.hasFocus(); }));
    QTest::keyClick(&first, Qt::Key_Tab);
    EXPECT_TRUE(framed.hasFocus() && !framed.findChild<QWidget *>("focusMark"));
    QTest::keyClick(&framed, Qt::Key_Tab);
    EXPECT_TRUE(bare.hasFocus() && bare.findChild<QWidget *>("focusMark"));
}
