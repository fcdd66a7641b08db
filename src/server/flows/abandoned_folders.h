#pragma once

class FlowRegistry;
struct SettingsValues;

// At start-up, once every flow has been read: property sets that none of them names go, and folders that a kill or the removal of
// a flow has left behind. Of these, only marked ones and those without any file. Files of a removed flow's timer are reported.
void removeAbandonedFolders(const FlowRegistry &, const SettingsValues &);
