#pragma once

#include <QString>
#include <QUrl>

// What the desktop does with a double click. True when it was asked to.
namespace platform {

bool openDocument(const QString &path); // not for files that would run instead of being shown: they may come from customers
bool openFolder(const QString &path);
bool openUrl(const QUrl &url); // http, https, mailto

} // namespace platform
