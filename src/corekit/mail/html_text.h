#pragma once

#include <QString>

namespace ZECore {

// The text that a reader of the page sees. Each block has lines of its own.
QString textOfHtml(const QString &html);

} // namespace ZECore
