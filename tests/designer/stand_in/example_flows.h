#pragma once

#include "corekit/flow/flow.h"

#include <QList>

// The flows of a small print shop.
QList<std::shared_ptr<ZECore::Flow>> exampleFlows();

// A flow in which the folder "In" leads to the folder "Out".
std::shared_ptr<ZECore::Flow> twoFolders(const QString &name);

// A flow for the benchmark.
std::shared_ptr<ZECore::Flow> largeFlow(const QString &name, int elements);
