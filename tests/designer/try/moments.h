#pragma once

#include "designer/shell/workspace_core.h"

class Album;
class StandIn;

// What shows for a moment only: menus, tool tips, messages, dragging, waiting, nothing found, the server away.
void takeMoments(Album &album, Pictora::WorkspaceCore &core, StandIn &server);
