#pragma once

#include <QByteArray>
#include <QString>

#include <optional>
#include <utility>
#include <vector>

namespace ZECore {

// A small document of our own making. Attributes and children keep their order; text is kept to the blank. Every text
// can be written and read back, except characters that XML cannot hold: they become U+FFFD.
struct XmlNode
{
    QString name, text;
    bool cdata = false; // how the text stands in the file; changes nothing else
    std::vector<std::pair<QString, QString>> attributes;
    std::vector<XmlNode> children;

    static std::optional<XmlNode> parse(const QByteArray &, QString *error = nullptr); // no DTD, no entities
    static std::optional<XmlNode> load(const QString &path, QString *error = nullptr); // no error: no such file
    QString attribute(const QString &name, const QString &absent = {}) const;
    XmlNode &setAttribute(const QString &name, const QString &value);
    const XmlNode *child(const QString &name) const;             // first of that name, or null
    XmlNode &add(const QString &name, const QString &text = {}); // the new child; good until the next one is added
    // Blanks stand only between elements, never beside text. Indent 0: everything in one line.
    QByteArray toXml(int indent = 1, bool declaration = false) const;
    [[nodiscard]] bool save(const QString &path) const; // replaces the file only when all is written
};

} // namespace ZECore
