/*
 * Tries the style on single widgets: a table header during an unfinished drag, and a default
 * button under a pale palette. Each style is declared before its widgets, because setStyle() does
 * not take ownership and the style must outlive them.
 */
#include "designer/widgets/flat_style.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QHeaderView>
#include <QPushButton>
#include <QScrollBar>
#include <QTableWidget>
#include <QTest>

TEST(FlatStyle, LetsNoPointerMoveWithATableWhoseHeaderMissedTheReleaseOfTheMouse)
{
    GuiLib::FlatStyle style;
    QTableWidget table(1, 20);
    table.horizontalHeader()->setStyle(&style);
    table.show();
    // The last pixel of the first column is where a press begins to resize it. No release follows.
    const int edge = table.horizontalHeader()->sectionSize(0) - 1;
    QTest::mousePress(table.horizontalHeader()->viewport(), Qt::LeftButton, {}, {edge, 5});
    const QPoint pointer = QCursor::pos();
    // Without the release the header still believes that the column is being resized, and
    // QHeaderView then shifts the mouse pointer along as it scrolls.
    table.horizontalScrollBar()->triggerAction(QScrollBar::SliderPageStepAdd);
    EXPECT_GT(table.horizontalScrollBar()->value(), 0);
    EXPECT_EQ(QCursor::pos(), pointer);
}

TEST(FlatStyle, LetsTheWheelTurnWhileAColumnIsDragged)
{
    GuiLib::FlatStyle style;
    QTableWidget table(1, 20);
    QHeaderView &header = *table.horizontalHeader();
    header.setStyle(&style);
    table.show();
    const int width = header.sectionSize(0);
    QTest::mousePress(header.viewport(), Qt::LeftButton, {}, {width - 1, 5});
    QWheelEvent turned({}, {}, {}, {0, -120}, Qt::LeftButton, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(table.horizontalScrollBar(), &turned);
    EXPECT_GT(table.horizontalScrollBar()->value(), 0);
    // The press was at width - 1, so this place is 51 pixels further right, and the drag must
    // still widen the column after the wheel has turned.
    const QPointF place(width + 50, 5);
    QMouseEvent moved(QEvent::MouseMove, place, header.viewport()->mapToGlobal(place), Qt::NoButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(header.viewport(), &moved);
    EXPECT_GT(header.sectionSize(0), width);
}

// A desktop with strong contrast may select in white or yellow.
TEST(FlatStyle, WritesOnTheSelectionsColourInItsOwnInk)
{
    const QPalette usual = QApplication::palette();
    QPalette pale = usual;
    pale.setColor(QPalette::Highlight, Qt::white);
    pale.setColor(QPalette::HighlightedText, Qt::black);
    QApplication::setPalette(pale);
    GuiLib::FlatStyle style;
    QPushButton ok("OK");
    ok.setStyle(&style);
    ok.setDefault(true);
    const QImage picture = ok.grab().toImage().convertToFormat(QImage::Format_Grayscale8);
    // The palette belongs to the whole application, so it is restored before anything is checked.
    QApplication::setPalette(usual);
    int darkest = 255;
    // Grayscale8 has one byte per pixel, from 0 for black to 255 for white.
    for (int y = 0; y < picture.height(); ++y)
        darkest = std::min<int>(darkest, *std::min_element(picture.constScanLine(y), picture.constScanLine(y) + picture.width()));
    EXPECT_LT(darkest, 100);
}
