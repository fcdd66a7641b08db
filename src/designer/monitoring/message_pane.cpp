/*
 * Shows the log as a filtered table over a status line and a search button. Polling calls
 * refresh(), which asks the connection for the path of the database while there is none or after a
 * failed read, and then lets the model read. The model's stateChanged leads to showState(), which
 * renews the status and the button, and from there to showNotice(), which picks what stands in the
 * place of an empty table. A changed filter goes from the header to the model. The status, the
 * notices and the export go by the filtered rows of MessageRows, not by what the model holds.
 */
#include "designer/monitoring/message_pane.h"

#include "designer/monitoring/filter_header.h"
#include "designer/monitoring/message_export.h"
#include "designer/monitoring/message_table.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/exported_file.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// Panes that stand side by side begin with different views: all messages, warnings and errors, and errors alone.
LogFilter::Texts firstFilter(int number)
{
    LogFilter::Texts texts;
    QString &types = texts[size_t(LogColumn::Type)];
    // Number 1 leaves the text empty, 2 passes both tests and gets "Warning Error" in the user's
    // language, and 3 gets "Error" alone.
    if (number > 1)
        types = translateWithContext("Logging", u"Error"_s);
    if (number == 2)
        types.prepend(translateWithContext("Logging", u"Warning"_s) + u' ');
    return texts;
}

} // namespace

MessagePane::MessagePane(int number, OstrelConnection &connection, QWidget *parent)
    : PolledPane(parent), m_connection(connection), m_key(u"MessagePane%1"_s.arg(number)), m_messages(new MessageModel(this)),
      m_rows(new MessageRows(*m_messages, this)), m_table(new MessageTable(*m_messages, *m_rows)), m_status(new QLabel),
      m_button(new QPushButton), m_searchAll(new QAction(icon(u"search"_s), tr("Search all"), this)),
      m_resetFilters(new QAction(icon(u"close"_s), tr("Reset all filters"), this))
{
    m_status->setObjectName(u"status"_s);
    m_status->setTextFormat(Qt::PlainText);
    m_status->setForegroundRole(QPalette::PlaceholderText);
    // With its width ignored, a long status is cut off instead of forcing the whole pane to be
    // wider.
    m_status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_button->setObjectName(u"searchAll"_s);
    auto *row = new QHBoxLayout;
    row->setContentsMargins(space(2), space(), space(2), space());
    row->addWidget(m_status, 1);
    row->addWidget(m_button);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(m_table, 1);
    column->addLayout(row);
    setFocusProxy(m_table);

    FilterHeader &header = m_table->header();
    m_table->columns().keep(m_key);
    header.keepFields(m_key, firstFilter(number));
    // The header's signal is not connected yet, so the model has to be given the first filter by
    // hand.
    m_messages->setFilter(header.filter());
    m_table->setWrapped(readDesignerSetting(m_key + u"/WrapText"_s, false).toBool());
    m_table->notice().setBusy(true);

    connect(&header, &FilterHeader::filterChanged, this, [this] {
        m_messages->setFilter(m_table->header().filter());
        m_table->showSelectedOrFirst();
    });
    connect(&header, &FilterHeader::fieldMenuAsked, this, [this, &header](QComboBox *field, QPoint place) {
        QMenu *menu = field->lineEdit()->createStandardContextMenu();
        // This is null if the standard menu is empty, and the insertions below then append.
        QAction *first = menu->actions().value(0);
        auto *clear = new QAction(tr("Clear filter history"), menu);
        connect(clear, &QAction::triggered, &header, &FilterHeader::clearHistory);
        // The reset action belongs to the pane and outlives the menu, while the clear action is a
        // child of the menu and goes with it.
        menu->insertActions(first, {m_resetFilters, clear});
        menu->insertSeparator(first);
        openMenu(menu, place);
    });
    connect(m_button, &QPushButton::clicked, m_messages, &MessageModel::searchOrAbort);
    connect(m_resetFilters, &QAction::triggered, &header, &FilterHeader::resetFilters);
    connect(m_searchAll, &QAction::triggered, m_messages, &MessageModel::searchOrAbort);
    connect(m_messages, &MessageModel::stateChanged, this, &MessagePane::showState);
    showState();
}

// Where the database is may change with the preferences, so a read that failed asks again.
QFuture<void> MessagePane::refresh()
{
    // Polls go on while the connection is being asked. Without this flag a slow answer would let
    // the same question be asked again and again.
    if (m_isAsking)
        co_return;
    if (m_path.isEmpty() || !m_messages->error().isEmpty()) {
        m_isAsking = true;
        const auto path = co_await m_connection.getDatabase();
        m_isAsking = false;
        // An unchanged path is not set again; the refresh below is then simply another try at the
        // same database. Without an answer the old path stays too.
        if (path && *path != m_path) {
            m_path = *path;
            m_messages->setDatabase(m_path);
        }
    }
    // "The last N hours" are counted from now.
    if (m_messages->filter().hasHours())
        m_messages->setFilter(m_table->header().filter());
    m_messages->refresh();
}

void MessagePane::showState()
{
    // The text, the hint and the enabled state come from one offer, so they fit each other. The
    // search action of the notice gets the same hint, since it does the same as the button.
    const MessageModel::Offer offer = m_messages->offer();
    m_status->setText(m_messages->statusText(m_rows->rowCount()));
    m_button->setText(offer.text);
    m_button->setToolTip(offer.hint);
    setButtonEnabled(*m_button, offer.isEnabled, *m_table);
    m_searchAll->setToolTip(offer.hint);
    showNotice();
}

// The order of the cases matters. Loading comes first, as an empty table means nothing before the
// first read. Rows in sight or a running search clear the sentence. After that the table is known
// to be empty: either the log has no messages, or the filter hides them. If the model holds 500
// messages, none matches and the log has more, the notice offers to search all; if there are no
// more, it offers to reset the filters.
void MessagePane::showNotice()
{
    using State = MessageModel::State;
    const State state = m_messages->state();
    const bool isEmpty = m_rows->rowCount() == 0;
    const auto hasKeyboard = [this] { return m_table->notice().isAncestorOf(QApplication::focusWidget()); };
    // This must be read before the notice changes, because hiding the notice or its button moves
    // the keyboard focus.
    const bool hadKeyboard = hasKeyboard();
    m_table->notice().setBusy(state == State::Loading && m_messages->error().isEmpty());
    if (state == State::Loading)
        m_table->showNotice(m_messages->error().isEmpty() ? QString() : tr("The log messages cannot be read."));
    else if (!isEmpty || state == State::Searching)
        m_table->showNotice({});
    else if (state == State::Live && m_messages->rowCount() == 0)
        m_table->showNotice(tr("There are no messages yet."));
    else if (m_messages->hasAll())
        m_table->showNotice(tr("No message matches."), m_resetFilters);
    else
        m_table->showNotice(tr("No message shown matches."), m_searchAll);
    m_table->notice().setVisible(isEmpty);
    // Its button has gone, and Qt has given the keyboard to the next pane.
    if (hadKeyboard && !hasKeyboard())
        m_table->setFocus();
}

// Takes over the menu, which must be on the heap: popup() returns at once, and the menu deletes
// itself when it closes. Callers put their own entries in first; the window's commands and the
// wrap option follow.
void MessagePane::openMenu(QMenu *menu, QPoint place)
{
    menu->addSeparator();
    menu->addActions(actions());
    menu->addSeparator();
    QAction *wrap = menu->addAction(tr("Wrap text"));
    wrap->setCheckable(true);
    wrap->setChecked(m_table->isWrapped());
    // Connected only after setChecked(), so that opening the menu does not write the setting.
    connect(wrap, &QAction::toggled, this, [this](bool isWrapped) {
        m_table->setWrapped(isWrapped);
        writeDesignerSetting(m_key + u"/WrapText"_s, isWrapped);
    });
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(place);
}

QFuture<void> MessagePane::exportLogs()
{
    const QString title = tr("Export log messages");
    const QString filter = tr("%1 logs").arg(ZECore::EnvManager::displayName()) + u" (*.xml)"_s;
    const QString lastPathKey = m_key + u"/ExportPath"_s;
    const auto chosen =
        co_await choose(Choose::SaveFile, title, filter, lastPathKey, readDesignerSetting(lastPathKey).toString());
    // The user has cancelled.
    if (!chosen || chosen->isEmpty())
        co_return;
    // The XML is made here, before the work goes to the background, so the writing thread gets a
    // finished text and does not touch the rows while new messages change them. An empty problem
    // means success; no result at all is reported as a failure too.
    const auto problem = co_await inBackground(writeExport, chosen->first(), messagesAsXml(*m_rows), std::nullopt);
    if (!problem || !problem->isEmpty())
        tell(title, tr("The file cannot be written: %1").arg(problem.value_or(QString())), *chosen);
}

void MessagePane::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new QMenu(this);
    const QPoint place = event->globalPos();
    // For a key, the place is too high by the height of the header.
    const bool isByKey = event->reason() == QContextMenuEvent::Keyboard;
    // A menu asked for by key has no useful place, so it counts as a click on no part. It gets the
    // copy commands whenever there is a current row, and never the command of the header.
    const auto isClicked = [&](const QWidget &part) { return !isByKey && part.rect().contains(part.mapFromGlobal(place)); };
    if (isClicked(m_table->header())) {
        menu->addAction(tr("Reset column ordering"), &m_table->columns(), &FittedColumns::reset);
    } else if (m_table->currentIndex().isValid() && (isByKey || isClicked(*m_table->viewport()))) {
        menu->addAction(icon(u"copy"_s), tr("Copy text"), m_table, &MessageTable::copyRow);
        menu->addAction(tr("Copy this field"), m_table, &MessageTable::copyField);
    }
    openMenu(menu, place);
}

} // namespace GuiLib
