#pragma once

#include "corekit/flow/flow.h"

#include <QList>

// As a print shop has them.
QList<std::shared_ptr<ZECore::Flow>> exampleFlows();

// "In" leads to "Out".
std::shared_ptr<ZECore::Flow> twoFolders(const QString &name);

// For measuring.
std::shared_ptr<ZECore::Flow> largeFlow(const QString &name, int elements);
