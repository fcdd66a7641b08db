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
    QString name;
    // One of Embedded, XMP, XML, JDF and Opaque.
    QString model;
    QByteArray body;
    // The reason why there is no body.
    QString error;
};

struct EmailData;

// The metadata of jobs: files beside the tickets that name them. A dataset is never changed, so the jobs of a family share it;
// creating one under the same name gives the ticket a new one. Any thread.
class MetadataManager
{
public:
    // The one manager of the process. It is never destroyed.
    static MetadataManager &instance();

    // Closes the manager; every later call is harmless and returns an empty result.
    static void finalize();

    void setDatasetsFolder(const QString &path);
    static XmlNode createEmailMetadata(const EmailData &email);
    static XmlNode createQuillonMetadata(const QList<MetadataToFill> &fields);

    // Writes the dataset's file and enters it in the ticket. It takes effect when the ticket is saved.
    [[nodiscard]] bool createDataset(IJT &ticket, const QString &name, const QString &model, const QByteArray &body);
    [[nodiscard]] bool createDataset(IJT &ticket, const QString &name, const QString &model, const QString &file);

    // Empty when the job has no such dataset.
    QString getDatasetPath(const IJT &ticket, const QString &name) const;

    // All datasets of the job. The XMP packet inside its file comes first, when it has one.
    QList<JobDataset> getJobDatasets(const IJT &ticket, bool withBody = true) const;

    // What a checkpoint shows, evaluated for this job.
    static QList<MetadataToDisplay> getMetadataToDisplay(const FlowObject &element, const IJT &ticket,
                                                         ILogInterface *log = nullptr);

    // What a submit point or checkpoint asks for, evaluated for this job.
    static QList<MetadataToFill> getMetadataToFill(const FlowObject &element, const IJT &ticket, ILogInterface *log = nullptr);

    // Removes the files that no ticket names and that are at least a day old.
    void removeUnreferenced();

private:
    QString datasetsFolder() const;
    QString newFile(const IJT &ticket, const QString &suffix) const;

    mutable std::mutex m_mutex;
    QString m_folder;
};

} // namespace ZECore
