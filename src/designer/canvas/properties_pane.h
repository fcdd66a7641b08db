#pragma once

#include "designer/canvas/shown_flows.h"

#include <QWidget>

class QLabel;

namespace GuiLib {
class PaneFrame;
class PropertiesExplorer;
} // namespace GuiLib

namespace Pictora {

// What is selected on the canvas, and its properties.
class PropertiesPane : public QWidget
{
    Q_OBJECT

public:
    explicit PropertiesPane(ShownFlows &shown, QWidget *parent = nullptr);

    GuiLib::PropertiesExplorer &explorer() { return *m_explorer; }

private:
    void watch();
    void update(); // at the end of this turn of the event loop
    void showSelection();

    ShownFlows &m_shown;
    QLabel *m_picture, *m_name, *m_kind;
    GuiLib::PropertiesExplorer *m_explorer;
    GuiLib::PaneFrame *m_frame;
    std::unique_ptr<QObject> m_view; // connections to the flow shown
    bool m_isDue = false;
};

} // namespace Pictora
