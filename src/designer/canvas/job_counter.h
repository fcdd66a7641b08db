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

    void watch(const QList<ZECore::FlowObject> &elements); // of a frozen flow; those that are visible. None: it rests

signals:
    void counted(const QMap<QString, int> &jobs); // by element id, up to ElementItem::endless

private:
    void work(const std::stop_token &stop);

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    QList<ZECore::FlowObject> m_elements;
    bool m_isNew = false;
    std::jthread m_thread; // last: joined before the rest goes
};

} // namespace Pictora
