#include "server/remote_service/remote_call.h"

#include "corekit/users/user_db.h"
#include "server/flows/flow_registry.h"
#include "server/flows/flow_submission.h"
#include "server/remote_service/references.h"
#include "server/remote_service/remote_service.h"
#include "server/remote_service/wire_records.h"
#include "server/settings/ostrel_settings.h"
#include "services/quillonH.h"
#include "services/service_port.h"
#include "services/soap_listener.h"

#include <sys/socket.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

RemoteCall::RemoteCall(RemoteService &service) : m_service(service) {}

void RemoteCall::installAttachmentHooks(soap *context)
{
    // gSOAP takes the end of an empty stream for an error. Without a handle it sends the zero bytes from memory.
    context->fdimereadopen = [](soap *, void *download, const char *, const char *, const char *) {
        return static_cast<Download *>(download)->size() > 0 ? download : nullptr;
    };
    // After an error gSOAP would end a compressed answer as if it were whole.
    context->fdimeread = [](soap *answering, void *download, char *buffer, size_t size) {
        const qint64 bytes = static_cast<Download *>(download)->read(buffer, qint64(size));
        if (bytes == 0)
            ::shutdown(answering->socket, SHUT_RDWR);
        return size_t(bytes);
    };
}

bool RemoteCall::beginUpload(const SoapAttachment &attachment)
{
    const std::optional<AttachmentKind> kind = attachmentKind(attachment.type.c_str());
    if (!kind || !isLoggedIn() || m_upload)
        return false;
    m_upload = std::make_unique<Upload>(*kind, *settings(), user());
    m_uploadId = attachment.id;
    return m_upload->begin(qint64(attachment.bytes));
}

bool RemoteCall::continueUpload(std::string_view content)
{
    return m_upload->write(content.data(), qint64(content.size()));
}

// The caller of a broken upload may never come back to end his reservations.
void RemoteCall::endUpload(bool isWhole)
{
    m_upload->finish();
    if (!isWhole)
        parts().locks.endReservationsOf(lockText());
}

int RemoteCall::takeUploadReference(soap *context, std::string &xml)
{
    if (!m_upload || takeAttachmentReference(xml, m_uploadId))
        return SOAP_OK;
    soap_set_version(context, 1); // The fault needs an envelope, and gSOAP has read none.
    return SOAP_DIME_HREF;
}

std::optional<std::string> RemoteCall::logIn(const soap *context, std::stop_token stop)
{
    const QString userId = QString::fromUtf8(context->userid);
    const QString name = userId.count(u';') == 1 ? userId.section(u';', 0, 0) : userId;
    m_address = QString::fromLatin1(context->host).remove(u"::ffff:"_s);
    const QString network = QString::fromStdString(networkOf(context->host));
    if (UserDBManager::instance().checkUserPassword(name, QString::fromUtf8(context->passwd), network, stop))
        m_user = name;
    return isLoggedIn() ? std::optional(m_user.toStdString()) : std::nullopt;
}

RemoteParts &RemoteCall::parts() const
{
    return m_service.parts();
}

std::shared_ptr<const SettingsValues> RemoteCall::settings() const
{
    return parts().server.settings.values();
}

FlowPtr RemoteCall::flow(const std::string &flowId) const
{
    const FlowPtr found = parts().server.flows.getFlow(fromWire(flowId));
    if (!found)
        log_debug(u"Invalid flow pointer: "_s + shortTextFromWire(flowId), "RemoteCall::flow");
    return found;
}

std::optional<Checkpoint> RemoteCall::checkpoint(const std::string &flowId, const std::string &checkpointId) const
{
    const FlowPtr found = flow(flowId);
    return found ? Checkpoint::find(*found, fromWire(checkpointId), m_user) : std::nullopt;
}

Upload *RemoteCall::upload(AttachmentKind kind) const
{
    return m_upload && m_upload->kind() == kind ? m_upload.get() : nullptr;
}

Download &RemoteCall::download()
{
    if (!m_download)
        m_download = std::make_unique<Download>(*settings(), m_user);
    return *m_download;
}

int authenticated(soap *context, const std::function<int(RemoteCall &)> &handler)
{
    RemoteCall &call = RemoteCall::of(context);
    if (!call.isLoggedIn())
        return NotLoggedIn;
    // Meanwhile the server would find neither the user's jobs nor a place for new ones.
    call.parts().server.submission.waitForChange();
    try {
        const int result = handler(call);
        // gSOAP sends this fault only when no timeout is set.
        if (result == UploadIncomplete) {
            context->recv_timeout = 0;
            context->send_timeout = 0;
        }
        return result;
    } catch (const std::exception &error) {
        // Out of memory, for example: this call fails, and the server goes on.
        log_assert(QString::fromLocal8Bit(error.what()), "authenticated");
        return soap_receiver_fault(context, "Internal server error", nullptr);
    }
}
