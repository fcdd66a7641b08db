#pragma once

#include <QString>
#include <QUrl>

#include <stop_token>

// What the desktop does with a double click. The functions wait until the desktop has found a program, at most half a minute, so
// the window's thread does not call them. A stop request ends only the waiting: the program that opens the target outlives us.
namespace platform {

enum class Opening {
    Done,
    NotThere,
    // It could be executed instead of shown, and may come from a customer.
    Refused,
    // Nothing is installed that can open it.
    NoProgram,
};

Opening openDocument(const QString &path, const std::stop_token &stop = {});
Opening openFolder(const QString &path, const std::stop_token &stop = {});

// Opens only http, https and mailto addresses.
Opening openUrl(const QUrl &url, const std::stop_token &stop = {});

} // namespace platform
