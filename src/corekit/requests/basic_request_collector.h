#pragma once

#include "corekit/requests/basic_request.h"

#include <QList>
#include <QObject>
#include <QString>

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

namespace ZECore {

// Sends batches of requests, one after the other, and polls for their answers on a thread of its own. Answers and progress
// arrive on the thread that created it.
class BasicRequestCollector : public QObject
{
    Q_OBJECT

public:
    BasicRequestCollector();
    ~BasicRequestCollector() override;

    // The requests form one batch and are carried out in this order.
    void addRequests(std::vector<std::unique_ptr<BasicRequest>> requests);

    // Ends the thread. Every subclass calls it first in its destructor, so that none of its functions runs afterwards.
    void shutDown();

public slots:
    // Aborts the running batch, and those behind it that show progress.
    void abortRequest();

protected:
    // These three call the server, on the collector's thread. They return false when it did not answer.
    virtual bool sendRequestXml(const QString &requests, QString &answer) = 0;
    virtual bool checkRequestsStatus(const QList<int> &ids, QString &answer) = 0;
    virtual bool abortRequests(const QList<int> &ids, QString &answer) = 0;

    // These four are called on the creating thread.
    virtual void showProgress() = 0;
    virtual void showRequestProgress(const BasicRequest &request, const QString &status, bool hide) = 0;
    virtual void showProgressMessage(const QString &action, const QString &status, bool hide) = 0;
    virtual void hideProgress() = 0;

private:
    using Batch = std::vector<std::unique_ptr<BasicRequest>>;

    // What the collector's thread needs of a batch. The requests themselves stay with the creating thread. Their text is made
    // where it is sent, since that of many flows takes long.
    struct Sent
    {
        int number = 0;
        bool showsProgress = false;
        XmlNode list = {};
        QList<int> ids = {};
    };

    void work(std::stop_token stop);
    void follow(const Sent &sent, std::stop_token stop);

    // Runs the function on the creating thread.
    void post(std::function<void()> function);

    void takeStatus(int batch, const XmlNode &list);
    void finish(int batch);
    static bool showsProgress(const Batch &batch);

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::deque<Sent> m_waiting;
    bool m_abort = false;
    int m_lastBatch = 0;

    // Only the creating thread uses this.
    std::map<int, Batch> m_batches;
    std::jthread m_thread;
};

} // namespace ZECore
