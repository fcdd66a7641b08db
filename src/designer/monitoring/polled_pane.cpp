#include "designer/monitoring/polled_pane.h"

#include "designer/widgets/icons.h"

#include <QAbstractItemView>
#include <QClipboard>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QMenu>
#include <QTimerEvent>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int betweenPolls = 2500;

QString selectedText(const QAbstractItemView &view)
{
    QStringList lines;
    for (const QModelIndex &row : view.selectionModel()->selectedRows()) {
        QStringList fields;
        for (int column = 0; column < view.model()->columnCount(row.parent()); ++column)
            fields << row.siblingAtColumn(column).data().toString();
        lines << fields.join(u'\t');
    }
    return lines.join(u'\n');
}

} // namespace

void PolledPane::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    m_timer = startTimer(betweenPolls);
    poll();
}

void PolledPane::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    killTimer(std::exchange(m_timer, 0));
}

void PolledPane::timerEvent(QTimerEvent *event)
{
    if (event->timerId() == m_timer)
        poll();
}

void addCopyCommands(QMenu &menu, QAbstractItemView &view)
{
    const bool hasRow = view.currentIndex().isValid();
    const auto say = [](const char *text) { return QCoreApplication::translate("GuiLib::PolledPane", text); };
    menu.addAction(icon(u"copy"_s), say(QT_TRANSLATE_NOOP("GuiLib::PolledPane", "Copy text")), &view,
                   [&view] { QGuiApplication::clipboard()->setText(selectedText(view)); })
        ->setEnabled(hasRow);
    menu.addAction(say(QT_TRANSLATE_NOOP("GuiLib::PolledPane", "Copy this field")), &view,
                   [&view] { QGuiApplication::clipboard()->setText(view.currentIndex().data().toString()); })
        ->setEnabled(hasRow);
}

} // namespace GuiLib
