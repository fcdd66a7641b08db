#pragma once

#include "designer/monitoring/log_filter.h"

#include <QHeaderView>

class QComboBox;
class QTimer;

namespace GuiLib {

// Above each title a field for words to look for in that column, and the words that were looked for before.
class FilterHeader : public QHeaderView
{
    Q_OBJECT

public:
    explicit FilterHeader(QWidget *parent);

    LogFilter filter() const;
    void resetFilters();

    // Forgets earlier words. Those in the fields stay.
    void clearHistory();

    // Restores the fields from the settings now, and stores them whenever they have changed. What they begin with is in the
    // user's language, so it is not stored.
    void keepFields(const QString &key, const LogFilter::Texts &first = {});

    QSize sizeHint() const override;
    void setModel(QAbstractItemModel *model) override;

signals:
    // Comes a moment after the last key.
    void filterChanged();

    void fieldMenuAsked(QComboBox *field, QPoint globalPlace);

protected:
    void updateGeometries() override;
    void paintSection(QPainter *painter, const QRect &rect, int section) const override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QComboBox *makeField(int column);
    void storeFields() const;
    void remember(QComboBox *field);
    void placeFields();
    int fieldHeight() const;

    std::array<QComboBox *, logColumns> m_fields;
    QTimer *m_pause;
    QString m_key;
    LogFilter::Texts m_first;
};

} // namespace GuiLib
