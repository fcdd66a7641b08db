#pragma once

#include <QByteArray>

#include <optional>

namespace ZECore {

struct UuencodedFile
{
    QByteArray name;
    QByteArray content;
};

// Takes the first file out of a text. Mailers without MIME, and others when they are asked to send plain text, write their
// attachments there, from "begin 644 name" to "end". Text that only looks like one stays.
std::optional<UuencodedFile> takeUuencodedFile(QByteArray &text);

} // namespace ZECore
