#pragma once

#include "supportkit/base/framework_object.h"
#include "supportkit/base/map.h"

// A service of another program that is asked by SOAP.
class Soap : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO(
        "setLogin",
        "The user and password, for a service that asks for them. Others, such as the server's own for remote users, find "
        "them in the address: http://user:password@host.")
    Q_CLASSINFO("call",
                "Calls an operation with the named values of the map, and answers the element that comes back; null after a "
                "failure, which is in the log. The values get the namespace, too, unless the operation has a prefix, such as "
                "'x:GetOrder'. Services in Java mostly find them only without one.")
public:
    Soap(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &endpoint);

    // The constructor for scripts; it takes the address of the service.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE void setLogin(const QString &user, const QString &password);
    Q_INVOKABLE QObject *call(const QString &nameSpace, const QString &operation, Map *values = nullptr,
                              const QString &action = {}) const;

private:
    const QString m_endpoint;
    QString m_user;
    QString m_password;
};

// SOAP.request
class SoapFunctions : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("request",
                "Posts a whole envelope and answers the text that comes back; empty after a failure, which is in the log.")
public:
    using FrameworkObject::FrameworkObject;
    Q_INVOKABLE QString request(const QString &url, const QString &envelope, const QString &action = {}) const;
};
