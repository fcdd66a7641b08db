#pragma once

#include <QString>
#include <QUrl>

namespace platform {

bool openDocument(const QString &path); // xdg-open; refuses .desktop files and everything that could run
bool openFolder(const QString &path);
bool openUrl(const QUrl &url); // http, https, mailto

} // namespace platform
