#pragma once

#include "corekit/requests/basic_request.h"

#include <QList>
#include <QObject>
#include <QString>

#include <memory>
#include <vector>

namespace ZECore {

// Sends and polls on its own thread; answers and progress arrive on the creating thread
class BasicRequestCollector : public QObject {
    Q_OBJECT
public:
    BasicRequestCollector();
    ~BasicRequestCollector() override;
    void addRequests(std::vector<std::unique_ptr<BasicRequest>>);  // one batch, in order
    void shutDown();  // first line of every subclass destructor: no hook runs after it
public slots:
    void abortRequest();
protected:
    virtual bool sendRequestXml(const QString &, QString &answer) = 0, checkRequestsStatus(const QList<int> &ids, QString &answer) = 0, abortRequests(const QList<int> &ids, QString &answer) = 0;
    virtual void showProgress() = 0, showRequestProgress(const BasicRequest &, const QString &status, bool hide) = 0, showProgressMessage(const QString &action, const QString &status, bool hide) = 0, hideProgress() = 0;
};

} // namespace ZECore
