#pragma once

#include "server/requests/server_parts.h"

#include <functional>

struct soap;
class RequestManager;

// What a handler works with.
struct DesignerCall
{
    ServerParts &server;
    RequestManager &requests;
};

// Runs the handler when a designer calls; 43 for everybody else.
int designerCall(soap *, const std::function<void(DesignerCall &)> &handler);

bool isOurDesigner(soap *); // by the name of its application alone
