/*
 * Calls the web service of a running server through the generated gSOAP functions, with a chosen
 * user and password. The constructor fixes address and login, and each call then uses a context of
 * its own and leaves the text of an error in fault.
 */
#pragma once

#include "platform/secrets.h"
#include "server/support/server_process.h"
#include "services/namespaces.h"
#include "services/ostrelserviceH.h"
#include "services/soap_context.h"

// Calls like a designer, with the generated functions.
class Designer
{
public:
    explicit Designer(const ServerProcess &server, const char *user = "RootDesigner;Nevaro", QString password = {})
        : m_url("http://127.0.0.1:" + std::to_string(server.designerPort())), m_user(user), m_password(password.toStdString())
    {
        // Must come before the secret is read, so that an empty password is replaced by the one of
        // this server's installation.
        qputenv("NEVARO_ROOT", server.root().toUtf8());
        if (password.isEmpty())
            m_password = platform::installationSecret("designer-login").toStdString();
    }

    // 0, or the error of gSOAP
    template<typename Function, typename... Arguments>
    int operator()(Function function, Arguments &&...arguments)
    {
        const SoapContext context = newSoapClient(ostrelservice::namespaces, 20);
        context->userid = m_user.c_str();
        context->passwd = m_password.c_str();
        const int error = function(context.get(), m_url.c_str(), nullptr, std::forward<Arguments>(arguments)...);
        // Copied, because gSOAP's text does not outlive the context.
        fault = error && soap_fault_string(context.get()) ? soap_fault_string(context.get()) : "";
        return error;
    }

    std::string fault;

private:
    const std::string m_url;
    const std::string m_user;
    std::string m_password;
};
