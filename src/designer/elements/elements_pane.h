#pragma once

#include <QWidget>

class OstrelConnection;
class ServerOperationDialog;

namespace GuiLib {
class PaneFrame;
class SearchWidgetBase;
} // namespace GuiLib

namespace Pictora {

class ApplicationCommands;
class ElementCatalogue;
class ElementTree;

// The tool box: drag an element onto the canvas, or double click it. Typing in the search field shows what matches instead of
// the groups.
class ElementsPane : public QWidget
{
    Q_OBJECT

public:
    ElementsPane(ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog,
                 QWidget *parent = nullptr);

    // Shows the elements again after the preferences have changed.
    void refresh() { showElements(); }

signals:
    // The user wants this element placed on the canvas.
    void elementChosen(const QString &type);

private:
    void showElements();

    ElementCatalogue &m_catalogue;
    GuiLib::SearchWidgetBase *m_search;
    QAction *m_keywords;
    QAction *m_sorted;
    ElementTree *m_tree;
    GuiLib::PaneFrame *m_frame;
};

} // namespace Pictora
