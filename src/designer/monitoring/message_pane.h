#pragma once

#include <QFuture>
#include <QWidget>

namespace GuiLib {

class MessagePane : public QWidget // log messages with filters
{
public:
    MessagePane(int number, const QString &database);
    void setDatabase(const QString &path); // the application data have moved
    QFuture<void> exportLogs();
    void setActive(bool active); // visible: refreshes every 2500 ms
};

} // namespace GuiLib
