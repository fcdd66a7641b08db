/*
 * Sizes the sections of a header from sample texts and remembers their layout in the settings. The
 * constructor notes the usual order and state and fits at once; keep() then swaps in the layout
 * stored under a key. A resized viewport and a shown or hidden section lead to fit(), while a
 * width changed from outside sets m_hasOwnWidths, which stops fitting until reset(). m_isFitting
 * marks the resizing done here, so that noteResize() does not take it for the user's.
 */
#include "designer/widgets/fitted_columns.h"

#include "designer/widgets/designer_settings.h"
#include "designer/widgets/tones.h"

#include <QDateTime>
#include <QEvent>
#include <QHeaderView>
#include <QLocale>
#include <QScopedValueRollback>
#include <QTimer>

#include <cmath>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace GuiLib {

FittedColumns::FittedColumns(QHeaderView &header, int mainColumn, const QList<FittedColumn> &columns)
    : QObject(&header), m_header(header), m_mainColumn(mainColumn), m_columns(columns), m_usualState(header.saveState()),
      m_storing(new QTimer(this))
{
    for (int place = 0; place < header.count(); ++place)
        m_usualOrder << header.logicalIndex(place);
    m_storing->setSingleShot(true);
    m_storing->setInterval(500ms);
    connect(m_storing, &QTimer::timeout, this, &FittedColumns::store);
    // Each change restarts the timer, so dragging a column writes once, 500 ms after the last
    // step.
    const auto storeSoon = qOverload<>(&QTimer::start);
    connect(&header, &QHeaderView::sectionResized, m_storing, storeSoon);
    connect(&header, &QHeaderView::sectionMoved, m_storing, storeSoon);
    connect(&header, &QHeaderView::sortIndicatorChanged, m_storing, storeSoon);
    connect(&header, &QHeaderView::sectionResized, this, &FittedColumns::noteResize);
    header.viewport()->installEventFilter(this);
    fit();
}

bool FittedColumns::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::Resize)
        fit();
    return QObject::eventFilter(watched, event);
}

void FittedColumns::noteResize(int, int before, int now)
{
    if (m_isFitting || m_hasOwnWidths)
        return;
    // Hiding a section reports its width going to 0, showing it one coming from 0. Fitting is
    // queued, so that the header has finished the change by then.
    const bool isShownOrHidden = before == 0 || now == 0;
    if (isShownOrHidden)
        QMetaObject::invokeMethod(this, &FittedColumns::fit, Qt::QueuedConnection);
    else
        setOwnWidths(true);
}

void FittedColumns::setOwnWidths(bool hasOwn)
{
    m_hasOwnWidths = hasOwn;
    if (!m_key.isEmpty())
        writeDesignerSetting(m_key + u"/OwnWidths"_s, hasOwn);
}

void FittedColumns::store()
{
    if (!m_key.isEmpty())
        writeDesignerSetting(u"Workspace/Headers/"_s + m_key, m_header.saveState());
}

void FittedColumns::keep(const QString &key)
{
    // A waiting change belongs to the old key, so it is written before m_key changes.
    if (m_storing->isActive())
        store();
    m_key = key;
    m_hasOwnWidths = readDesignerSetting(key + u"/OwnWidths"_s, false).toBool();
    {
        const QScopedValueRollback restoring(m_isFitting, true);
        m_header.restoreState(readDesignerSetting(u"Workspace/Headers/"_s + key, m_usualState).toByteArray());
    }
    fit();
}

void FittedColumns::reset()
{
    // Places fill from the left, and later moves leave them alone: from C A B, A moves to 0, then
    // B to 1, which gives A B C.
    for (int place = 0; place < m_usualOrder.size(); ++place)
        m_header.moveSection(m_header.visualIndex(m_usualOrder[place]), place);
    // Comes before fit(), which returns early while own widths are set.
    setOwnWidths(false);
    fit();
}

void FittedColumns::fit()
{
    // It would change widths, too, and nobody could tell that from what the user does.
    m_header.setStretchLastSection(false);
    if (m_hasOwnWidths)
        return;
    const QFontMetrics metrics = m_header.fontMetrics();
    QList<int> widths;
    int lacking = -m_header.viewport()->width();
    double slack = 0;
    for (int column = 0; column < m_columns.size(); ++column) {
        const FittedColumn &usual = m_columns[column];
        const int width = metrics.horizontalAdvance(usual.usualText) + space(5) + usual.roomBeside;
        widths << (m_header.isSectionHidden(column) ? 0 : std::max(width, m_header.sectionSizeHint(column)));
        lacking += widths.last();
        slack += widths.last() * (1 - usual.leastShare);
    }
    // The share of the slack to give up. Widths 200 and 160 with least shares 1 and 0.5 in 300
    // pixels lack 60 of a slack of 80, so this is 0.75, and the second column shrinks by 60 to
    // 100.
    const double shrunk = slack > 0 ? std::clamp(lacking / slack, 0.0, 1.0) : 0;
    const QScopedValueRollback fitting(m_isFitting, true);
    int left = m_header.viewport()->width();
    for (int column = 0; column < m_columns.size(); ++column) {
        // Rounding the loss up keeps the sum from exceeding the viewport by a fraction.
        widths[column] -= int(std::ceil(widths[column] * (1 - m_columns[column].leastShare) * shrunk));
        left -= widths[column];
        if (column != m_mainColumn && widths[column] > 0)
            m_header.resizeSection(column, widths[column]);
    }
    m_header.resizeSection(m_mainColumn, widths[m_mainColumn] + std::max(0, left));
}

QString usualSize()
{
    // Gives three digits before the decimal sign.
    constexpr qint64 longSize = 999 * 1024;
    return QLocale().formattedDataSize(longSize);
}

QString usualTime()
{
    const QDateTime longTime = QDate(2026, 12, 31).endOfDay(); // Day, month and hour have two digits in every language.
    return QLocale().toString(longTime, QLocale::ShortFormat);
}

} // namespace GuiLib
