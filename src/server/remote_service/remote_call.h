#pragma once

#include "server/remote_service/download.h"
#include "server/remote_service/remote_parts.h"
#include "server/remote_service/upload.h"

#include <stdsoap2.h>

#include <functional>
#include <memory>
#include <stop_token>

class RemoteService;
struct SettingsValues;
struct SoapAttachment;

// The faults that clients know by their numbers.
enum RemoteFault { NotLoggedIn = SOAP_PROHIBITED, Refused = SOAP_NULL, UploadIncomplete = SOAP_EOF };
static_assert(NotLoggedIn == 43 && Refused == 23 && UploadIncomplete == -1);

// One call of a remote client: who calls, and the files that travel with it. It lives on the thread of its connection, and its
// temporary files go with it.
class RemoteCall
{
public:
    explicit RemoteCall(RemoteService &service);

    // The call that this context serves.
    static RemoteCall &of(soap *context) { return *static_cast<RemoteCall *>(context->user); }

    // Makes gSOAP stream the attachments of answers from the call's files.
    static void installAttachmentHooks(soap *context);

    // The attachment of the request. False when it can't be taken: there may be one, and its type has to be one of ours.
    [[nodiscard]] bool beginUpload(const SoapAttachment &);
    [[nodiscard]] bool continueUpload(std::string_view content);
    void endUpload(bool isWhole);

    // Takes the reference to the attachment out of the request, because gSOAP would look for the attachment. Returns gSOAP's
    // error when the request has an attachment and does not refer to it.
    int takeUploadReference(soap *context, std::string &xml);

    // Checks the login of the HTTP head against the user database, and returns the user's name when it is good. The HTTP user may
    // be "name;client program".
    std::optional<std::string> logIn(const soap *context, std::stop_token stop);

    bool isLoggedIn() const { return !m_user.isEmpty(); }
    const QString &user() const { return m_user; }
    const QString &address() const { return m_address; }

    // Names the caller to others, for example "anna (10.0.0.7)".
    QString lockText() const { return QStringLiteral("%1 (%2)").arg(m_user, m_address); }

    RemoteService &service() const { return m_service; }
    RemoteParts &parts() const;
    std::shared_ptr<const SettingsValues> settings() const;

    // Null when there is no such flow.
    ZECore::FlowPtr flow(const std::string &flowId) const;

    // Empty unless the caller may use the checkpoint.
    std::optional<Checkpoint> checkpoint(const std::string &flowId, const std::string &checkpointId) const;

    // The attachment of the request. Null when there is none, or one of another kind.
    Upload *upload(AttachmentKind kind) const;

    // What the answer will carry. The handler fills it.
    Download &download();

private:
    RemoteService &m_service;
    QString m_user;
    QString m_address;
    std::unique_ptr<Upload> m_upload;
    std::string m_uploadId;
    std::unique_ptr<Download> m_download;
};

// Runs the handler for a caller who has logged in, and returns its result: SOAP_OK or a fault. Others get NotLoggedIn.
int authenticated(soap *context, const std::function<int(RemoteCall &)> &handler);
