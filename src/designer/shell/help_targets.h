#pragma once

#include <QUrl>

// Where help is. We have no web site of our own: the designer's settings "Help/WebSite", "Help/CommunitySite" and
// "Help/ContactAddress" may name one. Whatever does not exist is empty here.
namespace Pictora::help {

// `page` is a path with its query.
QUrl makerPage(const QString &page);
QUrl communityPage(const QString &page);
QString contactAddress();

// The edition's own file, else that of a language pack, else the one that is installed beside the program.
QString productHelp();
QString readMe();

// Hands a web page, a mail address or a local document to the desktop. A message with the title tells when that fails.
void open(const QString &title, const QUrl &target);

// The program that installs language packs, and the arguments to start it with.
QString languageTool();
QStringList languageToolArguments();

} // namespace Pictora::help
