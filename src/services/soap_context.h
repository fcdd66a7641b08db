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

// The text of the context's last fault.
inline std::string faultOf(soap *context)
{
    const char *text = soap_fault_string(context);
    return text ? text : "unknown fault";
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
