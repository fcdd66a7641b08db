#pragma once

#include <QMap>
#include <QString>

#include <memory>

class SoapListener;
class StandIn;

// The two services over a stand-in; not yet listening.
std::unique_ptr<SoapListener> designerService(StandIn &server);
std::unique_ptr<SoapListener> watchdogService(StandIn &server);

// The texts that the operations answer at first, by their names.
QMap<QString, QString> defaultAnswers(const QString &root);
