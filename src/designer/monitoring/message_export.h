#pragma once

class QString;

namespace GuiLib {

class MessageRows;

// Writes the rows as they are shown: <message-list><message time=... type=... ...>text</message></message-list>.
[[nodiscard]] bool exportMessages(const MessageRows &rows, const QString &path);

} // namespace GuiLib
