#pragma once

#include "corekit/xml/xml_node.h"

#include <QStringList>

struct SettingsValues;

// The server's preferences as they are stored and as the designer shows them: groups of entries, each with its key, type and
// value. Passwords are kept in protected form.
class SettingsDocument
{
public:
    static SettingsDocument firstValues();
    static std::optional<SettingsDocument> parse(const QByteArray &xml, QString *error = nullptr);

    // Passwords are returned in readable form.
    QString value(const QString &key) const;

    void setValue(const QString &key, const QString &value);
    QString attribute(const QString &key, const QString &name) const;

    // An empty value removes the attribute.
    void setAttribute(const QString &key, const QString &name, const QString &value);

    // Takes over the values of all entries that both have, old keys under their present names. What doesn't fit its type is left
    // out; answers the keys of these, and of passwords that can't be read with this installation's key.
    QStringList merge(const SettingsDocument &other);

    // The keys of the passwords that stand in the clear, because there is no key to protect them.
    QStringList unprotectedPasswords() const;

    // Fills in everything but the folders.
    void readInto(SettingsValues &) const;

    bool hasOurVersion() const;
    void stampVersion();

    // Passwords are written in readable form.
    QByteArray toXml() const;

    [[nodiscard]] bool save(const QString &path) const;

    // Compares the stored forms.
    bool operator==(const SettingsDocument &) const;

private:
    const ZECore::XmlNode *find(const QString &key) const;
    ZECore::XmlNode *find(const QString &key);

    ZECore::XmlNode m_root;
};
