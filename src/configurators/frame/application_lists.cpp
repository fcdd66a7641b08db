#include "configurators/frame/application_lists.h"

#include "configurators/frame/job_failure.h"
#include "corekit/base/stoppable_sleep.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"

#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

// A thread that requests the stop when the time is over, unless it is destroyed before.
static std::jthread stopAfter(std::chrono::milliseconds time, std::stop_source source)
{
    return std::jthread([time, source](std::stop_token cancelled) mutable {
        sleepUnlessStopped(time, cancelled);
        if (!cancelled.stop_requested())
            source.request_stop();
    });
}

static QStringList chosenIn(const QString &elementXml, const QString &property)
{
    const XmlNode element = XmlNode::parse(elementXml.toUtf8()).value_or(XmlNode());
    const XmlNode *fields = element.child(XMLKey::FIELDS);
    const XmlNode *chosen = fields ? fields->child(property) : nullptr;
    return chosen && !chosen->text.isEmpty() ? QStringList{chosen->text} : QStringList();
}

QStringList ApplicationLists::ask(const QString &property, const QString &elementXml, const Needs &needs, ILogInterface &log,
                                  const Question &question)
{
    try {
        const std::stop_source source;
        const std::jthread timer = stopAfter(m_timeout, source);
        Lease application = Capacity::instance().take(needs);
        if (const auto last = application ? std::nullopt : lastAnswer(property))
            return *last;
        if (!application)
            application = Capacity::instance().waitFor(needs, source.get_token());
        if (!application)
            throw JobStopped();
        const QStringList answer = question(source.get_token());
        const std::lock_guard lock(m_mutex);
        m_lastAnswers.insert(property, answer);
        return answer;
    } catch (const JobFailure &failure) {
        log.log(failure.message, LogWeight::Decisive);
    } catch (const JobStopped &) {
        log.log(LogType::Error, u"The application did not list the choices for '%1' in time"_s, property);
        return chosenIn(elementXml, property);
    }
    return {};
}

std::optional<QStringList> ApplicationLists::lastAnswer(const QString &property)
{
    const std::lock_guard lock(m_mutex);
    if (!m_lastAnswers.contains(property))
        return std::nullopt;
    return m_lastAnswers.value(property);
}

} // namespace configurators
