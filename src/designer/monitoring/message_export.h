#pragma once

class QByteArray;

namespace GuiLib {

class MessageRows;

// The rows as they are shown: <message-list><message time=... type=... ...>text</message></message-list>.
QByteArray messagesAsXml(const MessageRows &rows);

} // namespace GuiLib
