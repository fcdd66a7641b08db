#pragma once

#include "services/soap_listener.h"

#include <functional>
#include <stop_token>
#include <string>

// Serves the one request of an accepted connection on the calling thread, and keeps what gSOAP reads within the service's
// limits. `socket` is a second handle of the connection. `admit` is called when the user has logged in; if it returns false,
// the answer is status 503.
void serveSoapExchange(soap *context, int socket, const SoapService &service, std::stop_token stop,
                       const std::function<bool(const std::string &user)> &admit);
