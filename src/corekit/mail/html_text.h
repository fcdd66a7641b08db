#pragma once

#include <QString>

namespace ZECore {

// The text that a reader of the page sees, with a line break after each block.
QString textOfHtml(const QString &html);

} // namespace ZECore
