#pragma once

#include <QHash>
#include <QStringList>

namespace ZECore {

// An entry of the help menu. An empty caption leaves the designer's own.
struct HelpMenuItem
{
    QString caption;
    QString target;
    bool hidden = false;
};

// What "Customization/<file>" beside the program says: another maker can give the product a name, texts, pictures, ports and
// help of its own. Read once, never written.
struct Customization
{
    bool found = false;

    // The children of the root, by XMLKey. An element that holds only a text has it as its target.
    QHash<QString, HelpMenuItem> elements;

    // The children of ProductIdentity, by XMLKey.
    QHash<QString, QString> identity;

    QStringList toolsToSkip;
};

// A file that is missing or not well-formed as a whole counts as not found.
[[nodiscard]] Customization readCustomization(const QString &path);

} // namespace ZECore
