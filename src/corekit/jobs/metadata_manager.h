#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"
#include "corekit/values/value_document.h"
#include "corekit/xml/xml_node.h"

#include <QByteArray>
#include <QList>
#include <QString>

namespace ZECore {

struct JobDataset { QString name, model; QByteArray body; QString error; };  // model: Embedded, XMP, XML, JDF, Opaque
struct EmailData { QString messageId, subject, date, from, sender, replyTo, to, cc, text; };
class MetadataManager {
public:
    static MetadataManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setDatasetsFolder(const QString &);
    static XmlNode createEmailMetadata(const EmailData &), createQuillonMetadata(const QList<MetadataToFill> &);
    bool createDataset(IJT &, const QString &name, const QString &model, const QByteArray &);  // writes the file, enters it in the ticket
    bool createDataset(IJT &, const QString &name, const QString &model, const QString &file);
    QString getDatasetPath(const IJT &, const QString &name) const;  // empty when there is none
    QList<JobDataset> getJobDatasets(const IJT &, bool withBody = true) const;  // the job's own XMP packet first, when it has one
    // What checkpoints show and what submit points and checkpoints ask for, worked out for this job.
    static QList<MetadataToDisplay> getMetadataToDisplay(const FlowObject &, const IJT &, ILogInterface * = nullptr);
    static QList<MetadataToFill> getMetadataToFill(const FlowObject &, const IJT &, ILogInterface * = nullptr);
    void removeUnreferenced();  // files that no ticket names and that are a day old
};

} // namespace ZECore
