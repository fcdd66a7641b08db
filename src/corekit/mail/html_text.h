#pragma once

#include <QString>

namespace ZECore {

QString textOfHtml(const QString &html); // what a reader sees, with the line breaks of blocks

} // namespace ZECore
