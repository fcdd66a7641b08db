#pragma once

#include <QWidget>

class OstrelConnection;

namespace Pictora {

class ProgressPane : public QWidget // jobs being processed; asks every 2500 ms while it is visible
{
public:
    explicit ProgressPane(OstrelConnection &connection);
};

} // namespace Pictora
