#pragma once

#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

// A script takes the place of the desktop, and notes what it is asked to open.
class FakeDesktop
{
public:
    FakeDesktop()
    {
        writeFile(program(), "#!/bin/sh\necho \"$@\" > '" + note().toUtf8() + "'\n");
        QFile::setPermissions(program(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        qputenv("PATH", m_folder.path().toUtf8() + ':' + m_path);
    }

    ~FakeDesktop() { qputenv("PATH", m_path); }

    QString program() const { return m_folder.filePath(QStringLiteral("xdg-open")); }

    // What was opened since the last call.
    QString opened() const
    {
        EXPECT_TRUE(waitFor([this] { return contentOf(note()).endsWith('\n'); }));
        const QString target = QString::fromUtf8(contentOf(note()).trimmed());
        QFile::remove(note());
        return target;
    }

private:
    QString note() const { return m_folder.filePath(QStringLiteral("opened")); }

    const QTemporaryDir m_folder;
    const QByteArray m_path = qgetenv("PATH");
};
