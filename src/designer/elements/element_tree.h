#pragma once

#include "designer/elements/element_catalogue.h"

#include <QTreeWidget>

class QMenu;

namespace Pictora {

class ApplicationCommands;

struct ElementGroup
{
    QString name;
    QList<ElementType> types;
};

// The favourites first; without what the user hides.
QList<ElementGroup> shownElements(const ElementCatalogue &catalogue);

// Element types as rows: by group with the favourites first, or a flat list.
class ElementTree : public QTreeWidget
{
    Q_OBJECT

public:
    ElementTree(ElementCatalogue &catalogue, ApplicationCommands &applications, QWidget *parent = nullptr);

    void showGroups();
    void showList(const QList<ElementType> &types);

    // Prefers a name with all the words. Returns the type of the row that it has selected, empty when there is none.
    QString selectFirstElement(const QStringList &words = {});

signals:
    void elementChosen(const QString &type);

    // The size of the pictures, the hidden types or the favourites have changed.
    void settingsChanged();

protected:
    QMimeData *mimeData(const QList<QTreeWidgetItem *> &items) const override;
    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void addRow(QTreeWidgetItem *group, const ElementType &type);
    QIcon pictureFor(const ElementType &type) const;
    QTreeWidgetItem *addGroup(const QString &name);
    void addFavouriteCommands(QMenu &menu, const QString &id);
    void addApplicationCommands(QMenu &menu, const ElementType &type);
    void toggleSetting(const QString &key);

    ElementCatalogue &m_catalogue;
    ApplicationCommands &m_applications;

    // The names of the collapsed groups.
    QStringList m_collapsed;
};

} // namespace Pictora
