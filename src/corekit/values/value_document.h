#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

namespace ZECore {

struct EmailInfo // one record for all who deal in mail information
{
    QStringList addresses;
    QString bodyText;
    bool useHtml = false;
    QString key; // in a map: "<all>", a folder, address, subject or login
};
using Email = EmailInfo;
using EmailInform = EmailInfo;

struct UniversalData
{
    QString tag, scopeOrModel, value;
};

struct MetadataField // as an element defines it
{
    QMap<QString, QString> attributes; // "Label", "DataType" ...
    QString value;
};

struct MetadataToDisplay // as worked out for a job
{
    QString label, description, dataType, value;
};

struct MetadataToFill // the same
{
    QString label, description, dataType, dataFormat;
    bool valueIsRequired = false, rememberLastValue = false;
    QString value;
};

// Reads a property value that holds more than one text: a small XML document which names the editor that wrote it. Any other
// text gives an empty type and empty lists.
class XMLValueProcessor
{
public:
    explicit XMLValueProcessor(const QString &value);
    QString valueType() const { return type; }
    QStringList values() const;
    QList<EmailInfo> emailInfos() const;
    QList<UniversalData> universaldataFields() const;
    QList<MetadataField> metadataFields() const;
    QMap<QString, QString> locationsMap() const; // root DefaultLocations: element name -> text

    static QString generateXMLValue(const QString &type, const QStringList &);
    static QString generateXMLValue(const QString &type, const QList<EmailInfo> &);
    static QString generateXMLValue(const QString &type, const QList<UniversalData> &);
    static QString generateXMLValue(const QString &type, const QList<MetadataField> &);

private:
    struct Entry
    {
        QString name, text;
        QMap<QString, QString> attributes;
    };
    QString root, type;
    QList<Entry> entries;
};

QStringList splitAddresses(const QString &); // at ";", "," and line breaks; without blanks around and without empty ones

} // namespace ZECore
