#pragma once

#include "designer/properties/editor_table.h"

#include <QPointer>
#include <QTreeWidget>

namespace GuiLib {

class PropertyCell;

// Names and values. The row in hand can be edited; what one enters goes to the collection's propertyChanged.
class PropertiesExplorer : public QTreeWidget
{
    Q_OBJECT

public:
    explicit PropertiesExplorer(EditorRunner runner, QWidget *parent = nullptr);
    ~PropertiesExplorer() override;

    void showProperties(std::unique_ptr<PropertyCollection> properties); // null: none
    const PropertyCollection *properties() const { return m_properties.get(); }
    void refresh(); // values in place; rows only where they have changed
    void commit();  // what is being typed
    void setReadOnly(bool readOnly);
    void select(const QString &tag);

protected:
    bool viewportEvent(QEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void changeEvent(QEvent *event) override;
    void drawBranches(QPainter *painter, const QRect &rect, const QModelIndex &index) const override;
    void focusInEvent(QFocusEvent *event) override;
    bool focusNextPrevChild(bool next) override;

private:
    struct Row
    {
        QTreeWidgetItem *item;
        IProperty *property;
        int depth;
    };
    QList<Row> wantedRows() const;
    void build(QList<Row> rows);
    void fill(const Row &row);
    IProperty *property(const QTreeWidgetItem *item) const;
    void openCell();
    bool moveBy(int rows); // false: there is no such row
    QFuture<void> run(QString tag, QString editor);
    void enter(const QString &tag, const EditedValue &edited);

    EditorRunner m_runner;
    std::unique_ptr<PropertyCollection> m_properties;
    std::optional<std::unique_ptr<PropertyCollection>> m_waiting; // while an editor runs, the rows stay
    QList<Row> m_rows;
    QPointer<PropertyCell> m_cell;
    QTreeWidgetItem *m_cellItem = nullptr;
    bool m_isReadOnly = false, m_isRunning = false, m_isFitting = false;
};

} // namespace GuiLib
