#pragma once

#include <QWidget>

namespace Pictora {

class StatisticsPane : public QWidget // bars from the log database
{
public:
    explicit StatisticsPane(const QString &logDatabase);
    void setDatabase(const QString &path);
    void refresh();
};

} // namespace Pictora
