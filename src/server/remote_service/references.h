#pragma once

#include <string>

struct soap;

// Some clients write a value once, behind the operation, and refer to it with href="#id". This puts the values where the
// references stand, so that gSOAP reads a message without any. It returns gSOAP's error, or an HTTP status, for a request to
// refuse. Malformed XML stays as it is, for gSOAP to complain about.
int fillInReferences(soap *context, std::string &xml);

// Takes href="cid:ID" out of the request. False when nothing in it refers to the attachment of this id.
bool takeAttachmentReference(std::string &xml, const std::string &id);
