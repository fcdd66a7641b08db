#include "server/remote_service/remote_service.h"

#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "server/remote_service/references.h"
#include "server/remote_service/remote_call.h"
#include "server/settings/ostrel_settings.h"
#include "services/namespaces.h"
#include "services/quillonH.h"
#include "services/wire_text.h"

#include <poll.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// After a start, the users of a whole office come at the same time, and wait until their passwords have been checked one after
// the other.
constexpr int remoteNewcomersPerAddress = 400;
constexpr auto remoteLoginDeadline = std::chrono::seconds(30);

constexpr int remoteConnections = 600;
constexpr int remoteConnectionsPerCaller = 64;
constexpr size_t remoteXmlBytes = 2 << 20;
constexpr auto remoteStopGrace = std::chrono::seconds(5);

// Waits for the caller's first byte and leaves it in the socket. The listener ends the wait when the caller stays silent.
bool beginsTlsHandshake(int socket)
{
    constexpr unsigned char tlsHandshakeRecord = 0x16;
    pollfd readable{socket, POLLIN, 0};
    unsigned char first = 0;
    while (::poll(&readable, 1, -1) < 0 && errno == EINTR) {
    }
    return ::recv(socket, &first, 1, MSG_PEEK | MSG_DONTWAIT) == 1 && first == tlsHandshakeRecord;
}

// gSOAP's handling of repeated ids is unsafe, so fillInReferences() takes care of href="#id". Behind the operation, where the
// values of references have stood, nothing else is accepted.
void switchOffReferences(soap *context)
{
    soap_set_imode(context, SOAP_XML_TREE);
    context->fignore = [](soap *reading, const char *) {
        constexpr unsigned levelOfBody = 2;
        // gSOAP leaves this test to the hook.
        if (reading->mustUnderstand && !reading->other)
            return SOAP_MUSTUNDERSTAND;
        return reading->part == SOAP_IN_BODY && reading->level == levelOfBody ? SOAP_TAG_MISMATCH : SOAP_OK;
    };
}

// The listener opens a port that another program has as soon as it is free.
void tellOfPort(int port, bool isOpen)
{
    const QString name = u"Port for clients"_s;
    if (isOpen)
        ElementProblems::instance().remove({}, name);
    else
        AlertManager::instance().addTrouble(name,
                                            {LogType::Error, u"Port %1 for clients can't be opened"_s, QString::number(port)});
}

// The call, and with it every temporary file that it made, lives until the answer has been sent.
int serveRemoteCall(soap *context)
{
    RemoteCall call(*static_cast<RemoteService *>(context->user));
    context->user = &call;
    return quillon::soap_serve(context);
}

} // namespace

RemoteService::RemoteService(RemoteParts &parts) : m_parts(parts) {}

bool RemoteService::start(int port, bool secure)
{
    if (secure) {
        auto tls = std::make_unique<TlsSetUp>(m_parts.server.settings);
        if (!tls->load())
            return false;
        m_tls = std::move(tls);
        log_debug(u"SSL was initialized"_s, "RemoteService::start");
    }
    m_listener = std::make_unique<SoapListener>(SoapService{
        .port = port,
        .namespaces = quillon::namespaces,
        .serve = serveRemoteCall,
        .connections = remoteConnections,
        .newcomersPerAddress = remoteNewcomersPerAddress,
        .connectionsPerCaller = remoteConnectionsPerCaller,
        .opened = [port](bool isOpen) { tellOfPort(port, isOpen); },
        .loginDeadline = remoteLoginDeadline,
        .stopGrace = remoteStopGrace,
        .prepare = [this](soap *context) { return prepare(context); },
        .checkLogin = [](soap *context, std::stop_token stop) { return RemoteCall::of(context).logIn(context, stop); },
        .editXml =
            [](soap *context, std::string &xml) {
                if (const int error = fillInReferences(context, xml))
                    return error;
                splitLongReferences(xml);
                return RemoteCall::of(context).takeUploadReference(context, xml);
            },
        .beginAttachment = [](soap *context,
                              const SoapAttachment &attachment) { return RemoteCall::of(context).beginUpload(attachment); },
        .writeAttachment = [](soap *context,
                              std::string_view content) { return RemoteCall::of(context).continueUpload(content); },
        .endAttachment = [](soap *context, bool isWhole) { RemoteCall::of(context).endUpload(isWhole); },
        .finishWork = [this] { waitForUploads(); }});
    if (m_listener->start())
        log_debug(u"Started listening port %1 for a client requests"_s.arg(port), "RemoteService::start");
    if (!secure)
        Logging::instance().log(LogType::Warning,
                                u"Secure communication is off: the passwords and jobs of clients travel unencrypted on port %1"_s,
                                QString::number(port));
    return true;
}

bool RemoteService::prepare(soap *context)
{
    if (beginsTlsHandshake(context->socket) != bool(m_tls))
        return false;
    context->user = this;
    context->recv_maxlength = remoteXmlBytes;
    switchOffReferences(context);
    RemoteCall::installAttachmentHooks(context);
    return !m_tls || m_tls->accept(context);
}

void RemoteService::checkCertificates() const
{
    if (m_tls)
        m_tls->check();
}

void RemoteService::stop()
{
    m_listener.reset();
}

std::shared_lock<std::shared_mutex> RemoteService::beginPlacing()
{
    std::shared_lock lock(m_placing);
    if (m_isStopping)
        lock.unlock();
    return lock;
}

void RemoteService::waitForUploads()
{
    m_isStopping = true;
    const std::unique_lock lock(m_placing);
}
