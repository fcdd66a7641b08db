#pragma once

#include "designer/canvas/shown_flows.h"

#include <QWidget>

class QLabel;

namespace GuiLib {
class PaneFrame;
class PropertiesExplorer;
class PropertyCollection;
} // namespace GuiLib

namespace Pictora {

// What is selected on the canvas, and its properties; or a group of flows.
class PropertiesPane : public QWidget
{
    Q_OBJECT

public:
    using GroupProperties = std::function<std::unique_ptr<GuiLib::PropertyCollection>()>; // null: no group is selected

    explicit PropertiesPane(ShownFlows &shown, GroupProperties group = {}, QWidget *parent = nullptr);

    GuiLib::PropertiesExplorer &explorer() { return *m_explorer; }
    void update(); // at the end of this turn of the event loop

private:
    void watch();
    void showSelection();
    void describe(const FlowView &view, const QStringList &ids);
    void describe(const QIcon &picture, const QString &name, const QString &kind);

    ShownFlows &m_shown;
    GroupProperties m_group;
    QLabel *m_picture, *m_name, *m_kind;
    GuiLib::PropertiesExplorer *m_explorer;
    GuiLib::PaneFrame *m_frame;
    std::unique_ptr<QObject> m_view; // connections to the flow shown
    QStringList m_subject;           // flow and objects that are shown
    bool m_isDue = false;
};

} // namespace Pictora
