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

    // The names' share of the width, until the user changes it. What the user has chosen is kept under the key. To be called
    // before the explorer is shown.
    void keepNameShare(const QString &key, double usual);

    // Null shows none.
    void showProperties(std::unique_ptr<PropertyCollection> properties);

    const PropertyCollection *properties() const { return m_properties.get(); }

    // Updates the values in place, and the rows only where they have changed.
    void refresh();

    // Enters what is being typed. False when nothing was.
    bool commit();

    void setReadOnly(bool readOnly);

    // Marks values that are missing or wrong as still to be done, instead of as a problem.
    void setPatient(bool isPatient);
    void select(const QString &tag);

signals:
    // Escape was pressed in a value while nothing was typed.
    void left();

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

    // False when there is no such row.
    bool moveBy(int rows);

    QFuture<void> run(QString tag, QString editor);
    void enter(const QString &tag, const EditedValue &edited);

    EditorRunner m_runner;
    QString m_nameShareKey;
    double m_usualNameShare = 0;
    std::unique_ptr<PropertyCollection> m_properties;

    // While an editor runs the rows stay, and the next properties wait here.
    std::optional<std::unique_ptr<PropertyCollection>> m_waiting;

    QList<Row> m_rows;
    QPointer<PropertyCell> m_cell;
    QTreeWidgetItem *m_cellItem = nullptr;
    bool m_isReadOnly = false;
    bool m_isPatient = false;
    bool m_isRunning = false;
    bool m_isFitting = false;
    bool m_isFilling = false;
};

} // namespace GuiLib
