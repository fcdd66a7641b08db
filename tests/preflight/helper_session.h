#pragma once

#include "platform/process.h"
#include "support/files.h"
#include "support/stand_ins.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>

// Talks to a real helper program in an installation of its own. In all texts "~" stands for that installation's folder.
class HelperSession : public testing::Test
{
protected:
    HelperSession() { qputenv("NEVARO_ROOT", m_root.path().toUtf8()); }

    // What the helper answers to the lines and a final "Exit", without the acknowledgements of parameters.
    QString talk(int generation, const QString &lines) const
    {
        const QString program = QCoreApplication::applicationDirPath() + QString("/Velmora%1Helper").arg(generation);
        QDir().mkpath(path("~/tmp"));
        const platform::RunResult result =
            platform::runProgram("env", {path("TMPDIR=~/tmp"), program}, {.input = path(lines + "\nExit\n").toUtf8()});
        EXPECT_EQ(result.end, platform::RunResult::Finished);
        EXPECT_EQ(result.exitCode, 0);
        EXPECT_EQ(QDir(path("~/tmp")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList());
        QStringList answers = QString(result.output).replace(m_root.path(), "~").split('\n', Qt::SkipEmptyParts);
        for (const QString &line : lines.split('\n').filter("="))
            answers.removeOne(line.section('=', 0, 0) + "=Done");
        answers.removeOne("Exit=Done");
        return answers.join('\n');
    }

    QString path(QString text) const { return text.replace('~', m_root.path()); }

    // The calls that the stand-in library has seen since this was last asked.
    QString takeLibraryCalls() const
    {
        const QString calls = contentOf(path("~/library-calls.txt"));
        QFile::remove(path("~/library-calls.txt"));
        return calls.trimmed().replace(QCoreApplication::applicationDirPath(), "BIN");
    }

    const QTemporaryDir m_root;
    const StandIns m_standIns{m_root.path()};
};
