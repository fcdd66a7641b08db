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
    // Gives the properties of the selected group of flows, or null when none is selected.
    using GroupProperties = std::function<std::unique_ptr<GuiLib::PropertyCollection>()>;

    explicit PropertiesPane(ShownFlows &shown, GroupProperties group = {}, QWidget *parent = nullptr);

    GuiLib::PropertiesExplorer &explorer() { return *m_explorer; }

    // Schedules an update for the end of this turn of the event loop.
    void update();

signals:
    // Escape was pressed: the user goes back to the canvas.
    void left();

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void watch();
    void showSelection();
    void showWarning(const QString &text, bool isProblem);
    QString whyEmpty(const GuiLib::PropertyCollection *properties, int selected) const;
    void describe(const FlowView &view, const QStringList &ids);
    void describe(const QIcon &picture, const QString &name, const QString &kind);

    ShownFlows &m_shown;
    GroupProperties m_group;
    QLabel *m_picture;
    QLabel *m_name;
    QLabel *m_kind;
    QLabel *m_warning;
    GuiLib::PropertiesExplorer *m_explorer;
    GuiLib::PaneFrame *m_frame;

    // The context of the signal connections to the flow that is shown.
    std::unique_ptr<QObject> m_view;

    // The ids of the flow and of the objects that are shown.
    QStringList m_subject;

    bool m_isDue = false;
};

} // namespace Pictora
