#pragma once

#include "configurators/frame/configurator.h"

#include <QObject>

#include <memory>

// A new instance of the plug-in for that element type, which looks for its application again. Flows can then hold elements
// of that type.
std::unique_ptr<QObject> loadPlugin(const QString &type);

// The type of the preflight element, and the same for it.
inline const QString preflightType = QStringLiteral("Corvane~Velmora Server");
void declarePreflightElement();
