// A server that does nothing but answer the watchdog. The files "starts" and "pings" below NEVARO_ROOT get its
// process id for each; what "behaviour" there says is what it does: "crash" after the first ping, "slow" to leave.
#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/single_instance.h"
#include "services/krpH.h"
#include "services/namespaces.h"
#include "services/soap_listener.h"

#include <QCoreApplication>
#include <QFile>
#include <QTimer>

using ZECore::EnvManager;

namespace {

QByteArray behaviour()
{
    QFile file(qEnvironmentVariable("NEVARO_ROOT") + "/behaviour");
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void noteProcessIn(const QString &name)
{
    QFile file(qEnvironmentVariable("NEVARO_ROOT") + '/' + name);
    if (file.open(QIODevice::Append))
        file.write(QByteArray::number(QCoreApplication::applicationPid()) + '\n');
}

} // namespace

namespace krp {

int KRP__Ping(soap *, int &)
{
    noteProcessIn("pings");
    if (behaviour() == "crash")
        QMetaObject::invokeMethod(qApp, [] { QTimer::singleShot(100, [] { std::_Exit(1); }); });
    return SOAP_OK;
}

int KRP__Quit(soap *, int &)
{
    QMetaObject::invokeMethod(qApp, [] { QTimer::singleShot(behaviour() == "slow" ? 1500 : 0, qApp, &QCoreApplication::quit); });
    return SOAP_OK;
}

} // namespace krp

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const QString machine = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    const platform::SingleInstance instance(EnvManager::getServiceName(), machine + '/' + EnvManager::storageCompany());
    if (instance.isRunning())
        return 0;
    noteProcessIn("starts");
    SoapListener listener({.socket = platform::serviceSocket("krp"), .namespaces = krp::namespaces, .serve = krp::soap_serve});
    listener.start();
    return application.exec();
}
