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

// Sends requests and polls for their answers on a thread of its own; answers and progress arrive on the thread that created
// it. One batch after the other.
class BasicRequestCollector : public QObject
{
    Q_OBJECT

public:
    BasicRequestCollector();
    ~BasicRequestCollector() override;
    void addRequests(std::vector<std::unique_ptr<BasicRequest>>); // one batch, in order
    void shutDown(); // first line of every subclass destructor: no hook runs after it

public slots:
    void abortRequest(); // what runs, and what waits behind it and shows progress

protected: // the first three are called on the collector's thread
    virtual bool sendRequestXml(const QString &, QString &answer) = 0;
    virtual bool checkRequestsStatus(const QList<int> &ids, QString &answer) = 0;
    virtual bool abortRequests(const QList<int> &ids, QString &answer) = 0;
    virtual void showProgress() = 0;
    virtual void showRequestProgress(const BasicRequest &, const QString &status, bool hide) = 0;
    virtual void showProgressMessage(const QString &action, const QString &status, bool hide) = 0;
    virtual void hideProgress() = 0;

private:
    using Batch = std::vector<std::unique_ptr<BasicRequest>>;
    struct Sent // what the thread needs of a batch; the requests themselves stay with the creating thread
    {
        int number = 0;
        bool showsProgress = false;
        QString xml = {};
        QList<int> ids = {};
    };
    void work(std::stop_token);
    void follow(const Sent &, std::stop_token);
    void tell(std::function<void()>); // on the creating thread
    void takeStatus(int batch, const XmlNode &list);
    void finish(int batch);
    static bool showsProgress(const Batch &);

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Sent> waiting_;
    bool abort_ = false;
    int lastBatch_ = 0;
    std::map<int, Batch> batches_; // creating thread only
    std::jthread thread_;
};

} // namespace ZECore
