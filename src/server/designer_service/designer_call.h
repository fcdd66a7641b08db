#pragma once

#include "server/requests/server_parts.h"

#include <functional>

struct soap;
struct SettingsValues;
class RequestManager;

// What a handler works with.
struct DesignerCall
{
    ServerParts &server;
    RequestManager &requests;
};

// Runs the handler when a designer calls; 43 for everybody else.
int designerCall(soap *, const std::function<void(DesignerCall &)> &handler);

bool isOurDesigner(const soap *); // by the name of its application alone
bool isLoggedIn(const soap *, const SettingsValues &);
