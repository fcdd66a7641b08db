#pragma once

#include "corekit/base/capacity.h"
#include "corekit/log/log_interface.h"

#include <QHash>
#include <QStringList>

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>

namespace configurators {

// Choices for the designer that only the running application knows. Asking must not disturb a job, so while a job has the
// application the last answer is given again; the first question waits for the application. Any thread may ask.
class ApplicationLists
{
public:
    // Asks the application. It may throw JobFailure and JobStopped.
    using Question = std::function<QStringList(const std::stop_token &stop)>;

    // A question that takes longer than this is stopped.
    explicit ApplicationLists(std::chrono::milliseconds timeout = std::chrono::seconds(60)) : m_timeout(timeout) {}

    // The needs are those of the application. A failure is logged and gives no choices. When the application has no time to
    // answer, what the element has chosen counts as offered: otherwise no flow with it could start during a long job. The element
    // comes as XML, as the designer sends it.
    QStringList ask(const QString &property, const QString &elementXml, const ZECore::Needs &needs, ZECore::ILogInterface &log,
                    const Question &question);

private:
    std::optional<QStringList> lastAnswer(const QString &property);

    const std::chrono::milliseconds m_timeout;
    std::mutex m_mutex;
    QHash<QString, QStringList> m_lastAnswers;
};

} // namespace configurators
