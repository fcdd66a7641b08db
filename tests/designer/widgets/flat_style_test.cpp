#include "designer/widgets/flat_style.h"

#include <gtest/gtest.h>

#include <QHeaderView>
#include <QScrollBar>
#include <QTableWidget>
#include <QTest>

TEST(FlatStyle, LetsNoPointerMoveWithATableWhoseHeaderMissedTheReleaseOfTheMouse)
{
    GuiLib::FlatStyle style;
    QTableWidget table(1, 20);
    table.horizontalHeader()->setStyle(&style);
    table.show();
    const int edge = table.horizontalHeader()->sectionSize(0) - 1;
    QTest::mousePress(table.horizontalHeader()->viewport(), Qt::LeftButton, {}, {edge, 5});
    const QPoint pointer = QCursor::pos();
    table.horizontalScrollBar()->setSliderDown(true);
    table.horizontalScrollBar()->triggerAction(QScrollBar::SliderPageStepAdd);
    EXPECT_GT(table.horizontalScrollBar()->value(), 0);
    EXPECT_EQ(QCursor::pos(), pointer);
}
