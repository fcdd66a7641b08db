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
    QString name;
    QString text;

    // Whether the text stands in a CDATA section in the file. It changes nothing else.
    bool cdata = false;

    std::vector<std::pair<QString, QString>> attributes;
    std::vector<XmlNode> children;

    // DTDs and entities are not read.
    static std::optional<XmlNode> parse(const QByteArray &bytes, QString *error = nullptr);

    // A failure without an error text means that there is no such file.
    static std::optional<XmlNode> load(const QString &path, QString *error = nullptr);

    QString attribute(const QString &name, const QString &absent = {}) const;
    XmlNode &setAttribute(const QString &name, const QString &value);

    // The first child of that name, or null.
    const XmlNode *child(const QString &name) const;

    // Returns the new child. The reference is valid until the next child is added.
    XmlNode &add(const QString &name, const QString &text = {});

    // Blanks stand only between elements, never beside text. Indent 0: everything in one line.
    QByteArray toXml(int indent = 1, bool declaration = false) const;

    // Replaces the file only when everything has been written.
    [[nodiscard]] bool save(const QString &path) const;
};

} // namespace ZECore
