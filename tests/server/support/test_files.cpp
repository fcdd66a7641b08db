/*
 * Small helpers for files and for waiting.
 */
#include "server/support/test_files.h"

#include "corekit/files/file_handler.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QThread>

void write(const QString &path, const QByteArray &content)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    // The assertion leaves only this function; the calling test goes on.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(content);
}

QByteArray read(const QString &path)
{
    return ZECore::FileHandler::readFile(path).value_or("missing");
}

bool waitFor(const std::function<bool()> &condition)
{
    QElapsedTimer time;
    for (time.start(); time.elapsed() < 60'000 && !condition(); QThread::msleep(50)) {
    }
    // The condition is asked once more after the loop, even when it was just true, so it must bear
    // being repeated.
    return condition();
}
