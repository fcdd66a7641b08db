#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"
#include "corekit/values/value_document.h"
#include "corekit/xml/xml_node.h"

#include <QByteArray>
#include <QList>
#include <QString>

#include <mutex>

namespace ZECore {

struct JobDataset
{
    QString name, model; // model: Embedded, XMP, XML, JDF, Opaque
    QByteArray body;
    QString error; // why there is no body
};

struct EmailData
{
    QString messageId, subject, date, from, sender, replyTo, to, cc, text;
};

// The metadata of jobs: files beside the tickets that name them. A dataset is never changed, so the jobs of a family share it;
// creating one under the same name gives the ticket a new one. Any thread.
class MetadataManager
{
public:
    static MetadataManager &instance(); // never dies
    static void finalize();             // closes it; every later call is harmless and answers empty

    void setDatasetsFolder(const QString &);
    static XmlNode createEmailMetadata(const EmailData &);
    static XmlNode createQuillonMetadata(const QList<MetadataToFill> &);

    // Writes the file and enters it in the ticket, which counts when that is saved.
    [[nodiscard]] bool createDataset(IJT &, const QString &name, const QString &model, const QByteArray &);
    [[nodiscard]] bool createDataset(IJT &, const QString &name, const QString &model, const QString &file);
    QString getDatasetPath(const IJT &, const QString &name) const;            // empty when there is none
    QList<JobDataset> getJobDatasets(const IJT &, bool withBody = true) const; // the job's own XMP packet first, when it has one

    // What checkpoints show and what submit points and checkpoints ask for, worked out for this job.
    static QList<MetadataToDisplay> getMetadataToDisplay(const FlowObject &, const IJT &, ILogInterface * = nullptr);
    static QList<MetadataToFill> getMetadataToFill(const FlowObject &, const IJT &, ILogInterface * = nullptr);

    void removeUnreferenced(); // files that no ticket names and that are a day old

private:
    QString datasetsFolder() const;
    QString newFile(const IJT &, const QString &model) const;

    mutable std::mutex mutex;
    QString folder;
};

} // namespace ZECore
