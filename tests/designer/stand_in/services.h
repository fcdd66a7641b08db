#pragma once

#include <QMap>
#include <QString>

#include <memory>

class SoapListener;
class StandIn;

// The two services over a stand-in; not yet listening. A port of 0 is any free one.
std::unique_ptr<SoapListener> designerService(StandIn &server, int port);
std::unique_ptr<SoapListener> watchdogService(StandIn &server, int port);

// The texts that the operations answer at first, by their names.
QMap<QString, QString> defaultAnswers(const QString &root);
