#pragma once

#include <QString>
#include <QUrl>

// What the desktop does with a double click. True when it was asked to.
namespace platform {

// Refuses files that would be executed instead of shown, since they may come from customers.
bool openDocument(const QString &path);

bool openFolder(const QString &path);

// Opens only http, https and mailto addresses.
bool openUrl(const QUrl &url);

} // namespace platform
