#pragma once

#include <QList>
#include <QObject>
#include <QString>

class QHeaderView;
class QTimer;

namespace GuiLib {

struct FittedColumn
{
    // The column is as wide as this text, and at least as wide as its title.
    QString usualText;

    // What is left of that width in a narrow pane.
    double leastShare = 1;

    // What else stands in the column: an arrow, or the indentation of a tree.
    int roomBeside = 0;
};

// The order and the widths of a pane's columns. Until the user chooses widths, the column that says most takes what the others
// leave, and those give way in a narrow pane before it gets narrower than its usual text.
class FittedColumns : public QObject
{
    Q_OBJECT

public:
    // Belongs to the header, which has its usual order now. There is one entry for each of its sections.
    FittedColumns(QHeaderView &header, int mainColumn, const QList<FittedColumn> &columns);

    // Restores the header from the settings now, and stores it there whenever it has changed. Another key is another layout.
    void keep(const QString &key);

    // Brings back the usual order and widths.
    void reset();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void noteResize(int column, int before, int now);
    void setOwnWidths(bool hasOwn);
    void store();
    void fit();

    QHeaderView &m_header;
    const int m_mainColumn;
    const QList<FittedColumn> m_columns;
    const QByteArray m_usualState;
    QList<int> m_usualOrder;
    QTimer *m_storing;
    QString m_key;
    bool m_hasOwnWidths = false;
    bool m_isFitting = false;
};

// Texts that are as long as most of their kind.
inline const QString usualFlow = QStringLiteral("Spring catalogue 2026");
inline const QString usualElement = QStringLiteral("Approve proofs");
inline const QString usualModule = QStringLiteral("Uncompress");
inline const QString usualJob = QStringLiteral("Spring catalogue 2026, cover.pdf");
inline const QString usualPrefix = QStringLiteral("000MMMM");
inline const QString usualType = QStringLiteral("DOCX");
QString usualSize();
QString usualTime();

} // namespace GuiLib
