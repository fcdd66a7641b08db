// What of a mail is what. Programs build their mails in many ways, so the rules stand here, and nowhere else:
//
// Text is what the writer says: each part of type text/plain or text/html that has no file name and is not marked as attachment,
// in their order. Blank text is none. Of several forms of one text (multipart/alternative) one counts: the plain one, unless it
// is blank or the HTML says much more; then the plain one only asks for another reader.
//
// To the text belong the pictures that its HTML shows, such as a logo, and the signature that the writer's program has added.
// They are no files. Customers also put photos into a text, though, and these look the same: a large picture is a file as well.
//
// A file is all else: what has a file name or is marked as attachment, what is no text, a mail within the mail, and in plain text
// what stands between "begin" and "end" (see uuencoded_text.h). A Mac sends one file in two parts.
//
// A part that should hold others, and holds none, is text. But where such text has the boundaries of parts, the mail can't be
// read: it names another boundary.
#pragma once

#include "filereader/gmime_types.h"
#include "filereader/uuencoded_text.h"

#include <QString>

#include <optional>
#include <vector>

// A file that a mail brings. What it points to belongs to the message.
struct FileInMail
{
    // Null for a file within the text.
    GMimeObject *part = nullptr;

    // What only the file system of a Mac can hold.
    GMimePart *macPart = nullptr;

    std::optional<UuencodedFile> textPiece;
    bool isShownInText = false;
};

struct MailParts
{
    QString text;
    std::vector<FileInMail> files;
    bool isReadable = true;
};

MailParts sortParts(GMimeMessage *message);
