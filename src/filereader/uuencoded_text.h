#pragma once

#include <QByteArray>
#include <QList>

struct UuencodedFile
{
    QByteArray name;
    QByteArray content;
};

// Takes the files out of a text. Programs without MIME, and others when they are asked to send plain text, write their
// attachments there, from "begin 644 name" to "end". Text that only looks like one stays.
QList<UuencodedFile> takeUuencodedFiles(QByteArray &text);
