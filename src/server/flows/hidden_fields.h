#pragma once

#include "corekit/flow/flow.h"

struct SettingsValues;

// Some fields of a flow are written by the server and never shown: above all the paths of what it keeps for an element. A flow
// from outside may hold anything there, and the server empties and overwrites what these paths name.

// The folder in which an element's jobs arrive from outside.
inline const QString internalFolderField = QStringLiteral("InjectedPath");

// The file that lists the originals which an element has taken.
inline const QString originalsListField = QStringLiteral("LeaveOriginalsListPathExported");

// In the header: the folders that are being renamed, for the start after a kill.
inline const QString renamesField = QStringLiteral("Renames");

// The value of "Path" when the server chooses the folder, and the attribute that holds its choice.
inline const QString automanagedValue = QStringLiteral("#automanaged#");
inline const QString automanagedPathAttribute = QStringLiteral("AutomanagedPath");

inline const QString originalsListName = QStringLiteral("leaveOriginalsList.xml");

// Resets what could hide an element or its folder from the user, and drops the note of renames. FlowFolders::plan sets the paths.
void resetHiddenFields(ZECore::Flow &submitted);

// A dependency that can never hold would hide a field whose value still counts. Only the definition may set one.
void dropUndefinedDependency(ZECore::FlowObjectField field, const ZECore::FlowObjectField &defined);

// The element's internal folder. Empty when it has none, or when the path lies outside its flow's own folder.
QString internalFolderOf(const ZECore::FlowObject &element, const SettingsValues &);

// The element's list of originals. Empty when it has none, or when the path is not that of a list in a property set.
QString originalsListOf(const ZECore::FlowObject &element, const SettingsValues &);
