#pragma once

#include "designer/flows/flow_exchange.h"

#include <QWidget>

namespace Pictora {

class FlowPane : public QWidget // grouped tree, or the flat result of a search, over the manager's flows
{
public:
    FlowPane(FlowManager &flows, FlowExchange &exchange, ShownFlows &shown);
    QStringList selectedFlowIds() const; // those of selected groups included
    void markSelectedFlows(const QString &marker), saveLayout();
};

} // namespace Pictora
