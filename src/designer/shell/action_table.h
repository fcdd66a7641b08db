#pragma once

#include "designer/shell/workspace_actions.h"

#include <span>

namespace Pictora {

struct ActionRow // without a name: a line between groups of its menu
{
    const char *name, *text, *icon, *shortcut, *toolTip, *menu, *tools;
    bool (*enabled)(const Situation &) = nullptr; // none: always
    void (*run)(Commands &) = nullptr;            // none: a submenu or a view
    int viewMode = 0;                             // the command chooses this one
};
std::span<const ActionRow> actionRows();

struct ToolGroup // of the tool bar: the rows that name it
{
    const char *name;
    bool (*shown)(const Situation &);
};
std::span<const ToolGroup> toolGroups(); // from left to right

} // namespace Pictora
