/*
 * Lets scripts read one recorded event of a job. The constructor takes over the whole info, and
 * the invokable getters answer from it without asking the ticket again; the time alone is
 * converted on each reading. The Q_CLASSINFO texts are keyed by method name, so a renamed getter
 * needs its key renamed too.
 */
#pragma once

#include "corekit/tickets/ijt.h"
#include "supportkit/base/framework_object.h"

#include <QDateTime>

// Something that happened to a job on its way.
class Occurrence : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getType", "What happened: Detected, Produced, Moved, Duplicated, Processed or Failed.")
    Q_CLASSINFO("getModule", "The part of the system that did it.")
    Q_CLASSINFO("getFlow", "The name of the flow.")
    Q_CLASSINFO("getElement", "The name of the flow element.")
    Q_CLASSINFO("getTimeStamp", "When it happened.")
    Q_CLASSINFO("getOrigin", "Where the job came from: its address on an FTP server, the sender of its mail, or what a remote "
                             "user's program has named; else empty.")
public:
    Occurrence(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::OccurrenceFullInfo &info);

    Q_INVOKABLE QString getType() const { return m_info.type; }
    Q_INVOKABLE QString getModule() const { return m_info.module; }
    Q_INVOKABLE QString getFlow() const { return m_info.flow; }
    Q_INVOKABLE QString getElement() const { return m_info.element; }
    Q_INVOKABLE QDateTime getTimeStamp() const;
    Q_INVOKABLE QString getOrigin() const { return m_info.origin; }

private:
    // A constant copy, so the object stays valid and unchanged after its source is gone.
    const ZECore::OccurrenceFullInfo m_info;
};
