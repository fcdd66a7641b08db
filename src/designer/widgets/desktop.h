#pragma once

#include <QString>
#include <QUrl>

// Opens things with the programs that the desktop has for them. Each function returns at once; a message under the given title
// says later when nothing was opened, and why.
namespace GuiLib {

void openDocument(const QString &title, const QString &path);
void openFolder(const QString &title, const QString &path);
void openUrl(const QString &title, const QUrl &url);

} // namespace GuiLib
