#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

namespace ZECore {

// Addresses and a text for mails about a job.
struct EmailInfo
{
    QStringList addresses;
    QString bodyText;
    bool useHtml = false;

    // What the entry of a map applies to: "<all>", a folder, an address, a subject or a login.
    QString key;

    bool operator==(const EmailInfo &) const = default;
};
using Email = EmailInfo;
using EmailInform = EmailInfo;

struct UniversalData
{
    QString tag;
    QString scopeOrModel;
    QString value;
};

// A metadata field as an element defines it.
struct MetadataField
{
    // The keys are "Label", "DataType" and others.
    QMap<QString, QString> attributes;

    QString value;
};

// A field to be shown, evaluated for one job.
struct MetadataToDisplay
{
    QString label;
    QString description;
    QString dataType;
    QString value;
};

// A field to be filled in, evaluated for one job.
struct MetadataToFill
{
    QString label;
    QString description;
    QString dataType;
    QString dataFormat;
    bool valueIsRequired = false;
    bool rememberLastValue = false;
    QString value;
};

// Reads a property value that holds more than one text: a small XML document which names the editor that wrote it. Any other
// text gives an empty type and empty lists.
class XMLValueProcessor
{
public:
    explicit XMLValueProcessor(const QString &value);
    QString valueType() const { return m_type; }
    QStringList values() const;
    QList<EmailInfo> emailInfos() const;
    QList<UniversalData> universaldataFields() const;
    QList<MetadataField> metadataFields() const;

    // For a document whose root is DefaultLocations: the text of each child, by its name.
    QMap<QString, QString> locationsMap() const;

    static QString generateXMLValue(const QString &type, const QStringList &values);
    static QString generateXMLValue(const QString &type, const QList<EmailInfo> &);
    static QString generateXMLValue(const QString &type, const QList<UniversalData> &);
    static QString generateXMLValue(const QString &type, const QList<MetadataField> &);

private:
    struct Entry
    {
        QString name;
        QString text;
        QMap<QString, QString> attributes;
    };
    QString m_root;
    QString m_type;
    QList<Entry> m_entries;
};

// Splits at ";", "," and line breaks. Entries are trimmed, and empty ones are dropped.
QStringList splitAddresses(const QString &text);

// File name patterns have lines of their own, or semicolons between them.
QStringList splitPatterns(const QString &text);

} // namespace ZECore
