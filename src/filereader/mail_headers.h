#pragma once

#include "corekit/mail/mail_content.h"
#include "filereader/gmime_types.h"

#include <QByteArray>
#include <QString>

// Reads headers from their bytes, since many programs that write mails break the rules on which GMime insists.

// All that the headers tell. The text and the files are left as they are.
void readHeaders(GMimeMessage *message, ZECore::MailContent &mail);

QString subjectOf(GMimeMessage *message);

// The name under which the writer has attached the part. Empty when it has none.
QString fileNameOf(GMimeObject *part);

// Decodes a text whose character set is not told.
QString decodeUnmarked(const QByteArray &text);
