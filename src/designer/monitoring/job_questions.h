#pragma once

#include "corekit/requests/job_info_record.h"

#include <QFuture>
#include <QObject>
#include <QStringList>

class QTimer;
class RequestCollector;

namespace Pictora {

class FilesColumns;

// Asks the server about jobs, many at a time. The jobs wanted last come first: they are the ones in sight.
class JobQuestions : public QObject
{
    Q_OBJECT

public:
    JobQuestions(RequestCollector &requests, const FilesColumns &columns);

    // Asks about the job at this path within a moment, together with what else is wanted until then.
    void want(const QString &path);

    // Forgets the jobs that were not asked about yet.
    void forgetAll() { m_wanted.clear(); }

signals:
    void answered(const QList<ZECore::JobInfoRecord> &jobs);

    // There is no answer about these jobs. They can be wanted again.
    void unanswered(const QStringList &paths);

private:
    QFuture<void> ask();

    RequestCollector &m_requests;
    const FilesColumns &m_columns;
    QStringList m_wanted;
    QTimer *m_due;
    bool m_isAsking = false;
};

} // namespace Pictora
