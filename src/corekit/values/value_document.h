#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

namespace ZECore {

struct EmailInfo {  // one record for all who deal in mail information
    QStringList addresses;
    QString bodyText;
    bool useHtml = false;
    QString key;  // in a map: "<all>", a folder, address, subject or login
};
using Email = EmailInfo;
using EmailInform = EmailInfo;
struct UniversalData { QString tag, scopeOrModel, value; };
struct MetadataField { QMap<QString, QString> attributes; QString value; };  // as an element defines it: "Label", "DataType" ...
struct MetadataToDisplay { QString label, description, dataType, value; };  // the two as worked out for a job
struct MetadataToFill { QString label, description, dataType, dataFormat; bool valueIsRequired = false, rememberLastValue = false; QString value; };
class XMLValueProcessor {  // any other text: empty type, empty lists, no error
public:
    explicit XMLValueProcessor(const QString &value);
    QString valueType() const;  // the editor that wrote it
    QStringList values() const;
    QList<EmailInfo> emailInfos() const;
    QList<UniversalData> universaldataFields() const;
    QList<MetadataField> metadataFields() const;
    QMap<QString, QString> locationsMap() const;  // root DefaultLocations: element name -> text
    static QString generateXMLValue(const QString &type, const QStringList &), generateXMLValue(const QString &type, const QList<EmailInfo> &),
        generateXMLValue(const QString &type, const QList<UniversalData> &), generateXMLValue(const QString &type, const QList<MetadataField> &);
};

} // namespace ZECore
