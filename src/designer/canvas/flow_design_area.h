#pragma once

#include "designer/canvas/shown_flows.h"

#include <QGraphicsView>
#include <QMap>

class OstrelConnection;
class ServerOperationDialog;

namespace Pictora {

class ElementCatalogue;

// The canvas: one flow, or tiles of several. Commands of the main window (align, select all, tiles) reach its context menus as
// the widget's own actions().
class FlowDesignArea : public QGraphicsView
{
public:
    FlowDesignArea(ShownFlows &shown, ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog);

    void addElement(const QString &type); // where the last context menu was opened, else in the middle
    void scaleToFit(bool fit);
    void zoom(int steps);
    void
    setProblems(const QMap<std::pair<QString, QString>, QString> &problems); // flow and element id: message, from the dashboard

signals:
    void folderChosen(const QString &path); // the folders pane goes there
    void retryProcess(const QString &flowId, const QString &elementId);
};

} // namespace Pictora
