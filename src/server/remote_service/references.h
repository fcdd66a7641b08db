#pragma once

#include <string>

struct soap;

// Some clients write a value once, behind the operation, and refer to it with href="#id". This puts the values where the
// references stand, so that gSOAP reads a message without any. It returns gSOAP's error, or an HTTP status, for a request to
// refuse. Malformed XML stays as it is, for gSOAP to complain about.
int fillInReferences(soap *context, std::string &xml);
