#pragma once

#include <stdsoap2.h>

#include <memory>
#include <string>

struct FreeSoap
{
    void operator()(soap *context) const
    {
        soap_destroy(context);
        soap_end(context);
        soap_free(context);
    }
};
// A gSOAP context with all that a call has put into it. One thread at a time.
using SoapContext = std::unique_ptr<soap, FreeSoap>;

// The context's last fault with its codes and details, for a log.
inline std::string faultOf(soap *context)
{
    constexpr short versionWithSubcodes = 2;
    const auto textOr = [](const char *text, const char *otherwise) { return std::string(text ? text : otherwise); };
    if (!*soap_faultcode(context))
        soap_set_fault(context);
    const std::string kind =
        context->version ? "SOAP 1." + std::to_string(context->version) : "Error " + std::to_string(context->error);
    const char *subcode = context->version == versionWithSubcodes ? soap_fault_subcode(context) : nullptr;
    return kind + " fault: " + textOr(*soap_faultcode(context), "") + " [" + textOr(subcode, "no subcode") + "] - '" +
           textOr(soap_fault_string(context), "[no reason]") +
           "' - Details: " + textOr(soap_fault_detail(context), "[no details]");
}

// For calls of a generated client; texts are UTF-8. The peer may be silent for so many seconds.
inline SoapContext newSoapClient(const Namespace *namespaces, int seconds = 60)
{
    SoapContext context(soap_new2(SOAP_C_UTFSTRING, SOAP_C_UTFSTRING));
    soap_set_namespaces(context.get(), namespaces);
    context->socket_flags = MSG_NOSIGNAL;
    context->connect_timeout = context->recv_timeout = context->send_timeout = seconds;
    return context;
}
