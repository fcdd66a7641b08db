#pragma once

#include <QByteArray>
#include <QString>

#include <optional>
#include <utility>
#include <vector>

namespace ZECore {

// A small document of our own making. Attributes and children keep their order; text is kept to the blank.
struct XmlNode {
    QString name, text;
    bool cdata = false;
    std::vector<std::pair<QString, QString>> attributes;
    std::vector<XmlNode> children;
    static std::optional<XmlNode> parse(const QByteArray &, QString *error = nullptr);  // no DTD, no entities
    QString attribute(const QString &, const QString &absent = {}) const;
    XmlNode &setAttribute(const QString &, const QString &value);
    const XmlNode *child(const QString &) const;  // first of that name, or null
    XmlNode &add(const QString &name, const QString &text = {});
    QByteArray toXml(int indent = 1, bool declaration = false) const;  // blanks only between elements, never beside text
    bool save(const QString &path) const;  // QSaveFile, UTF-8, with declaration
};

} // namespace ZECore
