#pragma once

#include "corekit/flow/flow.h"

#include <QList>

QList<std::shared_ptr<ZECore::Flow>> exampleFlows();                        // as a print shop has them
std::shared_ptr<ZECore::Flow> twoFolders(const QString &name);              // "In" leads to "Out"
std::shared_ptr<ZECore::Flow> largeFlow(const QString &name, int elements); // for measuring
