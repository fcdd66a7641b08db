/*
 * Turns SOAP requests into calls of the watchdog's methods. The handlers take the watchdog from
 * the context's user pointer and queue the call for its thread, so SOAP_OK says that the request
 * was accepted, not that it has been carried out. Ping queues nothing: its answer is all it does.
 */
#include "services/krdH.h"
#include "watchdog/dump.h"
#include "watchdog/watchdog.h"

// The watchdog's own service. Every request is answered at once, and carried out by the watchdog's thread.

namespace {

template<typename Action>
int ask(soap *context, const QString &request, Action action)
{
    KRDDump::write("KRDSoap::WatchdogService::" + request);
    auto *watchdog = static_cast<Watchdog *>(context->user);
    // The lambda holds copies of the action and of the names in it, since it runs after the
    // handler has returned.
    QMetaObject::invokeMethod(watchdog, [=] { action(*watchdog); }, Qt::QueuedConnection);
    return SOAP_OK;
}

// Peers write one character per byte of UTF-8; general tools write the text itself.
QString textOf(const std::string &received)
{
    const QString text = QString::fromStdString(received);
    const QByteArray bytes = text.toLatin1();
    const QString decoded = QString::fromUtf8(bytes);
    // The UTF-8 bytes C3 A9, sent as two characters, become é. A real é gives the single byte E9,
    // which is no valid UTF-8, and stays. So does €, which Latin-1 cannot hold: the comparison
    // notices that.
    return QString::fromLatin1(bytes) == text && !decoded.contains(QChar::ReplacementCharacter) ? decoded : text;
}

} // namespace

namespace krd {

int KRD__TerminateWatchedProcesses(soap *context, KRDNoReturnValue &)
{
    return ask(context, "TerminateWatchedProcesses", [](Watchdog &watchdog) { watchdog.terminateWatchedProcesses(); });
}

int KRD__Ping(soap *, KRDNoReturnValue &)
{
    return SOAP_OK;
}

int KRD__ResetRestartCounts(soap *context, KRDNoReturnValue &)
{
    return ask(context, "ResetRestartCounts", [](Watchdog &watchdog) { watchdog.resetRestartCounts(); });
}

int KRD__Quit(soap *context, KRDNoReturnValue &)
{
    return ask(context, "Quit", [](Watchdog &watchdog) { watchdog.quit(); });
}

int KRD__StopMonitoringProcess(soap *context, std::string inProcessName, std::string inInstanceID, KRDNoReturnValue &)
{
    const QString name = textOf(inProcessName);
    const QString instance = textOf(inInstanceID);
    return ask(context, QString("StopMonitoringProcess( %1, %2)").arg(name, instance),
               [=](Watchdog &watchdog) { watchdog.stopMonitoringProcess(name, instance); });
}

int KRD__RestartWatchedProcesses(soap *context, KRDNoReturnValue &)
{
    return ask(context, "RestartWatchedProcesses", [](Watchdog &watchdog) { watchdog.restartWatchedProcesses(); });
}

} // namespace krd
