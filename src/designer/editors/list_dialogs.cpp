/*
 * Lets the user pick one text, or gather several, out of a list that may arrive late. Both dialogs
 * get the texts from offeredBy() as a future, look busy meanwhile, and fill their rows in a
 * coroutine once the answer is there. A search hides rows in place instead of removing them, so
 * the list widgets hold the state and value() reads the result straight from them. The single
 * choice follows the current row, which also governs OK. The multiple choice works out hidden rows
 * and buttons anew in showState(), which has to run after a change to either list or to the
 * search.
 */
#include "designer/editors/list_dialogs.h"

#include "corekit/files/file_types.h"
#include "corekit/flow/element_type.h"
#include "corekit/values/value_document.h"
#include "designer/widgets/choice_list.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/search_field.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QListWidget>
#include <QPushButton>

#include <functional>

using namespace Qt::StringLiterals;
using ZECore::XMLValueProcessor, ZECore::XMLValues;

namespace GuiLib {

namespace {

// Null when the list is empty or the search has hidden its rows.
QListWidgetItem *firstFound(const QListWidget &list)
{
    for (int i = 0; i < list.count(); ++i)
        if (!list.item(i)->isHidden())
            return list.item(i);
    return nullptr;
}

// One matching term is enough, and case does not count: with the terms "tif" and "pdf", "TIFF
// image" is found by the first. Without terms the text is found, so an empty search shows the
// whole list.
bool isFoundBy(const QString &text, const QStringList &terms)
{
    const auto occurs = [&text](const QString &term) { return text.contains(term, Qt::CaseInsensitive); };
    return terms.isEmpty() || std::any_of(terms.begin(), terms.end(), occurs);
}

QStringList textsOf(const QListWidget &list)
{
    QStringList texts;
    for (int i = 0; i < list.count(); ++i)
        texts << list.item(i)->text();
    return texts;
}

// A search field for the list, in which Return selects the first row that is left.
SearchWidgetBase *searchFor(QListWidget *list, const std::function<void(const QStringList &)> &filter,
                            const std::function<void()> &whenSelected)
{
    auto *search = new SearchWidgetBase(SelectFromListDialog::tr("Search"));
    QObject::connect(search, &SearchWidgetBase::search, list, filter);
    QObject::connect(search, &QLineEdit::returnPressed, list, [search, list, whenSelected] {
        // Return in an empty field takes nothing, although the first row is visible then.
        QListWidgetItem *found = search->text().isEmpty() ? nullptr : firstFound(*list);
        if (!found)
            return;
        // An earlier selection has to go, or whenSelected() could take more rows than the one
        // found.
        list->setCurrentItem(found, QItemSelectionModel::ClearAndSelect);
        // The next search then replaces this one.
        search->selectAll();
        whenSelected();
    });
    return search;
}

// File types are wrapped in a future that is already finished, so callers wait for both sources in
// the same way. Without an owner to ask, the answer is an empty list and not a missing one, which
// whyEmpty() words differently.
QFuture<QStringList> offeredBy(const EditorRequest &request)
{
    const bool isOfFileTypeElement = request.ownerType == ZECore::elementTypeText(ZECore::ElementType::FileType);
    if (request.editorId == XMLValues::EDITOR_TYPES || request.editorId == XMLValues::EDITOR_FILETYPE || isOfFileTypeElement)
        return QtFuture::makeReadyFuture(ZECore::PcExchange::instance()->getAllEntries());
    return request.owner ? request.owner->configuratorData(request.tag) : QtFuture::makeReadyFuture(QStringList());
}

// The text for the frame around the list. An answer without a value means that none came, which is
// worth another try; an empty list is a real answer.
QString whyEmpty(const std::optional<QStringList> &answer)
{
    if (!answer)
        return SelectFromListDialog::tr("The server has not answered. Close this dialog and try again.");
    return answer->isEmpty() ? SelectFromListDialog::tr("There is nothing to choose from.") : QString();
}

} // namespace

SelectFromLibraryDialog::SelectFromLibraryDialog(const EditorRequest &request)
    : ValueDialog(request, {space(105), space(115)}), m_list(new ChoiceList), m_frame(new PaneFrame(m_list))
{
    m_list->setObjectName(u"offered"_s);
    m_list->setAccessibleName(request.title);
    const auto filter = [this](const QStringList &terms) {
        m_searched = terms;
        showFound();
    };
    content()->addWidget(searchFor(m_list, filter, [this] { m_list->setFocus(); }));
    content()->addWidget(m_frame, 1);
    connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
    // The item is null when no row is current, and OK is then off.
    connect(m_list, &QListWidget::currentItemChanged, this,
            [this](const QListWidgetItem *item) { buttons()->button(QDialogButtonBox::Ok)->setEnabled(item); });
    fill(offeredBy(request), request.value);
}

// The parameters are taken by value because the coroutine goes on after the constructor has
// returned, when the request may be gone.
QFuture<void> SelectFromLibraryDialog::fill(QFuture<QStringList> offered, QString chosen)
{
    m_frame->setBusy(true);
    // An empty list has no change of current row that could switch OK off, so it is done here.
    // setCurrentRow() below switches it on again through currentItemChanged.
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(false);
    const auto answer = co_await offered;
    const QStringList items = answer.value_or(QStringList());
    m_frame->setBusy(false);
    m_list->addItems(items);
    m_frame->setEmptyText(whyEmpty(answer));
    // Without an earlier value the first row is proposed. A value that is not offered gives -1,
    // which leaves no row current instead of quietly replacing it with another.
    m_list->setCurrentRow(chosen.isEmpty() ? 0 : int(items.indexOf(chosen)));
    // The user may have begun to search before the answer.
    if (!m_searched.isEmpty())
        showFound();
    m_list->scrollToItem(m_list->currentItem());
}

// A current row that still matches is kept. If nothing matches, the current item becomes null,
// which switches OK off; the next search that finds something makes its first match current.
void SelectFromLibraryDialog::showFound()
{
    for (int i = 0; i < m_list->count(); ++i)
        m_list->item(i)->setHidden(!isFoundBy(m_list->item(i)->text(), m_searched));
    // OK must not take a row that the search has hidden.
    if (!m_list->currentItem() || m_list->currentItem()->isHidden())
        m_list->setCurrentItem(firstFound(*m_list));
}

QString SelectFromLibraryDialog::value() const
{
    return m_list->currentItem() ? m_list->currentItem()->text() : QString();
}

SelectFromListDialog::SelectFromListDialog(const EditorRequest &request)
    : ValueDialog(request, {space(180), space(125)}), m_allowsRepeats(request.editorId == XMLValues::EDITOR_ASKPLUGIN2),
      m_offered(new QListWidget), m_chosen(new QListWidget), m_frame(new PaneFrame(m_offered))
{
    m_offered->setObjectName(u"offered"_s);
    m_chosen->setObjectName(u"chosen"_s);
    m_offered->setAccessibleName(tr("Available"));
    m_chosen->setAccessibleName(tr("Selected"));
    m_chosen->setDragDropMode(QAbstractItemView::InternalMove);
    // A value of another type is not read, and the chosen list then starts empty.
    if (const XMLValueProcessor document(request.value); document.valueType() == request.editorId)
        m_chosen->addItems(document.values());
    const auto filter = [this](const QStringList &terms) {
        m_searched = terms;
        showState();
    };
    auto *left = new QVBoxLayout;
    left->addWidget(searchFor(m_offered, filter, [this] { take(); }));
    left->addWidget(m_frame, 1);
    auto *row = new QHBoxLayout;
    row->addLayout(left, 1);
    row->addLayout(makeButtons());
    row->addWidget(m_chosen, 1);
    content()->addLayout(row, 1);
    for (QListWidget *list : {m_offered, m_chosen}) {
        list->setSelectionMode(QAbstractItemView::ExtendedSelection);
        // Queued, because taking out or deleting an item changes the selection midway. showState()
        // then sees the rows after the change is complete.
        connect(list, &QListWidget::itemSelectionChanged, this, &SelectFromListDialog::showState, Qt::QueuedConnection);
    }
    connect(m_offered, &QListWidget::itemDoubleClicked, this, &SelectFromListDialog::take);
    // giveBack() deletes the clicked item, so it waits until the view has finished with the double
    // click. take() deletes nothing and can run at once.
    connect(m_chosen, &QListWidget::itemDoubleClicked, this, &SelectFromListDialog::giveBack, Qt::QueuedConnection);
    // Needs the buttons from makeButtons(). It gives them their state for the present value while
    // the offered rows are still awaited.
    showState();
    fill(offeredBy(request));
}

QLayout *SelectFromListDialog::makeButtons()
{
    auto *column = new QVBoxLayout;
    column->setSpacing(space());
    const auto addButton = [this, column](const QString &text, const std::function<void()> &command) {
        auto *button = new QPushButton(text);
        // Push buttons in a dialog are auto-default unless told otherwise, and Return in the
        // search field could then press one of them.
        button->setAutoDefault(false);
        column->addWidget(button);
        connect(button, &QPushButton::clicked, this, command);
        return button;
    };
    column->addStretch();
    m_add = addButton(tr("Add >"), [this] { take(); });
    m_remove = addButton(tr("< Remove"), [this] { giveBack(); });
    m_removeAll = addButton(tr("<< Remove All"), [this] {
        m_chosen->clear();
        showState();
    });
    column->addSpacing(space(3));
    m_up = addButton(tr("Move Up"), [this] { move(-1); });
    m_down = addButton(tr("Move Down"), [this] { move(1); });
    column->addStretch();
    // The buttons are hidden rather than left out, since showState() sets their state in both
    // cases.
    if (!m_allowsRepeats) {
        m_up->hide();
        m_down->hide();
    }
    return column;
}

QFuture<void> SelectFromListDialog::fill(QFuture<QStringList> offered)
{
    m_frame->setBusy(true);
    const auto answer = co_await offered;
    m_frame->setBusy(false);
    m_offered->addItems(answer.value_or(QStringList()));
    m_frame->setEmptyText(whyEmpty(answer));
    // Hides the new rows that the present value already contains, and applies a search typed while
    // waiting.
    showState();
}

// A selected row stays selected when the search hides it. Such rows are skipped, so nothing is
// added that the user cannot see.
void SelectFromListDialog::take()
{
    for (const QListWidgetItem *item : m_offered->selectedItems())
        if (!item->isHidden())
            m_chosen->addItem(item->text());
    // The taken rows are about to be hidden and must not stay selected. Where repeats are allowed
    // the selection is kept, and another press of Add takes the same rows again.
    if (!m_allowsRepeats)
        m_offered->clearSelection();
    showState();
}

void SelectFromListDialog::giveBack()
{
    // Deleting an item also removes it from its list. selectedItems() returns a list of its own,
    // which the removal does not disturb.
    qDeleteAll(m_chosen->selectedItems());
    showState();
}

// Needs one selected row with a neighbour on the side it moves to; showState() enables the two
// buttons under just that condition. The item is taken out before it is put back, so row + by is
// its final place: moving B down in A, B, C takes row 1, leaves A, C, and inserts at 2.
void SelectFromListDialog::move(int by)
{
    const int row = m_chosen->row(m_chosen->selectedItems().value(0));
    m_chosen->insertItem(row + by, m_chosen->takeItem(row));
    m_chosen->setCurrentRow(row + by, QItemSelectionModel::ClearAndSelect);
    showState();
}

void SelectFromListDialog::showState()
{
    // With repeats nothing counts as taken, and chosen texts stay on offer.
    const QStringList taken = m_allowsRepeats ? QStringList() : textsOf(*m_chosen);
    for (int i = 0; i < m_offered->count(); ++i) {
        QListWidgetItem *item = m_offered->item(i);
        item->setHidden(taken.contains(item->text()) || !isFoundBy(item->text(), m_searched));
    }
    const QList<QListWidgetItem *> selected = m_chosen->selectedItems();
    // -1 for no selected row or several, which disables both moves. In a list of three rows, row 2
    // can move up (2 > 0) but not down (2 < 2 fails).
    const int onlyRow = selected.size() == 1 ? m_chosen->row(selected.first()) : -1;
    setButtonEnabled(*m_add, !m_offered->selectedItems().isEmpty(), *m_offered);
    setButtonEnabled(*m_remove, !selected.isEmpty(), *m_chosen);
    setButtonEnabled(*m_removeAll, m_chosen->count() > 0, *m_chosen);
    setButtonEnabled(*m_up, onlyRow > 0, *m_chosen);
    setButtonEnabled(*m_down, onlyRow >= 0 && onlyRow < m_chosen->count() - 1, *m_chosen);
}

// No chosen rows give an empty string, not an XML value without entries. The editor id is written
// as the type, which the constructor compares when it reads the value again.
QString SelectFromListDialog::value() const
{
    const QStringList items = textsOf(*m_chosen);
    return items.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, items);
}

} // namespace GuiLib
