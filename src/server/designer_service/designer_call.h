#pragma once

#include "server/requests/server_parts.h"

#include <functional>

struct soap;
struct SettingsValues;
class Dashboard;
class RequestManager;

// What a handler works with.
struct DesignerCall
{
    ServerParts &server;
    RequestManager &requests;
    Dashboard &dashboard;
};

// Runs the handler when the caller is on the socket or is logged in. Everybody else gets a refusal.
int designerCall(soap *, const std::function<void(DesignerCall &)> &handler);

// On a port this checks only the name of the calling application.
bool isOurDesigner(const soap *);

bool isLoggedIn(const soap *, const SettingsValues &);
