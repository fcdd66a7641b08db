#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QObject>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace Pictora {

// Counts the jobs at the elements of a running flow, on a thread of its own, every 2 s; when a round takes long, the pause grows
// with it. It shares values only.
class JobCounter : public QObject
{
    Q_OBJECT

public:
    explicit JobCounter(QObject *parent = nullptr);
    ~JobCounter() override;

    // Counts at these elements of a frozen flow from now on. An empty list stops the counting.
    void watch(const QList<ZECore::FlowObject> &elements);

signals:
    // The numbers by element id. They stop at ElementItem::endless.
    void counted(const QMap<QString, int> &jobs);

private:
    void work(const std::stop_token &stop);

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    QList<ZECore::FlowObject> m_elements;
    bool m_isNew = false;

    // Declared last, so that it is joined before the other members are destroyed.
    std::jthread m_thread;
};

} // namespace Pictora
