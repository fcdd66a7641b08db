/*
 * Blocks 100 background jobs on a semaphore, paints a large shape and checks that the painting
 * returned while the jobs were still waiting.
 */
#include "designer/widgets/background.h"

#include <gtest/gtest.h>

#include <QDeadlineTimer>
#include <QImage>
#include <QPainter>
#include <QSemaphore>

// With some versions of Qt, several threads paint a large area.
TEST(Background, PaintingDoesNotWaitForIt)
{
    constexpr int count = 100;
    // All jobs share this deadline, so a painting that waits for them fails the test after ten
    // seconds instead of hanging.
    const QDeadlineTimer latestEnd(10000);
    QSemaphore end;
    QList<QFuture<bool>> work;
    for (int i = 0; i < count; ++i)
        work << GuiLib::inBackground([&] { return end.tryAcquire(1, int(latestEnd.remainingTime())); });
    QImage image(800, 800, QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(QColor(10, 20, 30, 40));
    painter.drawRoundedRect(image.rect(), 20, 20);
    EXPECT_FALSE(work.first().isFinished());
    end.release(count);
    for (const QFuture<bool> &each : work)
        EXPECT_TRUE(each.result());
}
