#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// The flow of an .sflow file. Null when it cannot be read.
std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path);

// The name of a flow's package, without ".sflow". It leaves room for a number. Flows from elsewhere may have any name.
QString packageNameOf(const QString &flowName);

// The same with ".sflow".
QString packageFileOf(const QString &flowName);

// A path for the flow's package that is not among the used ones. Different flow names may give the same file name, and on many
// shares and sticks "ads.sflow" would replace "Ads.sflow".
QString unusedPackagePath(const QString &folder, const QString &flowName, const QStringList &used);

[[nodiscard]] bool writePackage(const ZECore::Flow &flow, const QString &path);

} // namespace Pictora
