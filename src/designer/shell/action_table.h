#pragma once

#include "designer/shell/workspace_actions.h"

#include <span>

namespace Pictora {

// One command of the main window. A row without a name is a separator in its menu.
struct ActionRow
{
    const char *name;
    const char *text;
    const char *icon;
    const char *shortcut;
    const char *toolTip;
    const char *menu;
    const char *tools;

    // Null when the command is always enabled.
    bool (*enabled)(const Situation &) = nullptr;

    // Null for a submenu or a view mode.
    void (*run)(Commands &) = nullptr;

    // The view mode that the command chooses, if any.
    int viewMode = 0;
};

// A section of the tool bar. It holds the rows that name it.
struct ToolGroup
{
    const char *name;
    bool (*shown)(const Situation &);
};

// From left to right.
std::span<const ToolGroup> toolGroups();

} // namespace Pictora
