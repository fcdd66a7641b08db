#pragma once

#include <QHash>
#include <QStringList>

namespace ZECore {

// An entry of the help menu. An empty caption leaves the designer's own.
struct HelpMenuItem
{
    QString caption, target;
    bool hidden = false;
};

// What "Customization/<file>" beside the program says: another maker can give the product a name, texts, pictures, ports and
// help of its own. Read once, never written.
struct Customization
{
    bool found = false;
    QHash<QString, HelpMenuItem> elements; // by XMLKey; a plain text is the target
    QHash<QString, QString> identity;      // the same, inside ProductIdentity
    QStringList toolsToSkip;
};

[[nodiscard]] Customization readCustomization(const QString &path); // nothing found unless the whole file is sound

} // namespace ZECore
