#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/runnable.h"
#include "corekit/base/timer_thread.h"
#include "corekit/flow/flow_object.h"

#include <QString>

class FlowElementAdaptor;

// Calls the timerFired of one element of an active flow: at once, then every 300 s until the script chooses otherwise. Its runs
// and the element's jobs wait for each other. When the flow stops, a tick in progress runs to its end.
class FETimer : public ZECore::Runnable
{
public:
    FETimer(const QString &flowId, const QString &elementId, FlowElementAdaptor &adaptor);
    void start() override { m_timer.start(); }
    void stop() override { m_timer.stop(); }
    bool hasStopped() const override { return !m_timer.isRunning(); }
    ZECore::RunnableType getType() const override { return ZECore::RunnableType::ElementTimer; }

private:
    void fire(std::stop_token stop);
    void tick(std::stop_token stop);
    bool isHeld(const ZECore::FlowObject &element);

    const QString m_flowId;
    const QString m_elementId;
    FlowElementAdaptor &m_adaptor;

    // True while the interval is shortened because the element is on hold.
    bool m_isIntervalShortened = false;

    ZECore::TimerThread m_timer;

    // Lets the script set the interval as long as the timer lives.
    const ZECore::Lease m_registration;
};
