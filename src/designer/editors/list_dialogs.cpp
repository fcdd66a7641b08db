#include "designer/editors/list_dialogs.h"

#include "corekit/files/file_types.h"
#include "corekit/values/value_document.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/search_field.h"
#include "designer/widgets/tones.h"

#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QListWidget>
#include <QPushButton>
#include <QToolButton>

#include <functional>

using namespace Qt::StringLiterals;
using ZECore::XMLValueProcessor;

namespace GuiLib {

namespace {

QListWidgetItem *firstFound(const QListWidget &list)
{
    for (int i = 0; i < list.count(); ++i)
        if (!list.item(i)->isHidden())
            return list.item(i);
    return nullptr;
}

// A search field that hides the rows without any of its words. Return selects the first one that is left.
SearchWidgetBase *searchFor(QListWidget *list, const std::function<void()> &whenSelected)
{
    auto *search = new SearchWidgetBase(QObject::tr("Search"));
    QObject::connect(search, &SearchWidgetBase::search, list, [list](const QStringList &terms) {
        for (int i = 0; i < list->count(); ++i) {
            const QString text = list->item(i)->text();
            const auto isFound = [&text](const QString &term) { return text.contains(term, Qt::CaseInsensitive); };
            list->item(i)->setHidden(!terms.isEmpty() && std::none_of(terms.begin(), terms.end(), isFound));
        }
    });
    QObject::connect(search, &QLineEdit::returnPressed, list, [search, list, whenSelected] {
        QListWidgetItem *found = search->text().isEmpty() ? nullptr : firstFound(*list);
        if (!found)
            return;
        list->setCurrentItem(found, QItemSelectionModel::ClearAndSelect);
        search->selectAll(); // for the next one
        whenSelected();
    });
    return search;
}

QFuture<QStringList> offeredBy(const EditorRequest &request)
{
    if (request.editorId == "types"_L1 || request.editorId == "filetype"_L1)
        return QtFuture::makeReadyFuture(ZECore::PcExchange::instance()->getAllEntries());
    return request.owner ? request.owner->configuratorData(request.tag) : QtFuture::makeReadyFuture(QStringList());
}

QString whyEmpty(const std::optional<QStringList> &answer)
{
    if (!answer)
        return SelectFromListDialog::tr("The server has not answered. Close this dialog and try again.");
    return answer->isEmpty() ? SelectFromListDialog::tr("There is nothing to choose from.") : QString();
}

} // namespace

SelectFromLibraryDialog::SelectFromLibraryDialog(const EditorRequest &request)
    : ValueDialog(request, {420, 460}), m_list(new QListWidget), m_frame(new PaneFrame(m_list))
{
    m_list->setObjectName(u"offered"_s);
    content()->addWidget(searchFor(m_list, [this] { m_list->setFocus(); }));
    content()->addWidget(m_frame, 1);
    connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
    connect(m_list, &QListWidget::currentItemChanged, this,
            [this](const QListWidgetItem *item) { buttons()->button(QDialogButtonBox::Ok)->setEnabled(item); });
    fill(offeredBy(request), request.value);
}

QFuture<void> SelectFromLibraryDialog::fill(QFuture<QStringList> offered, QString chosen)
{
    m_frame->setBusy(true);
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(false);
    const auto answer = co_await offered;
    const QStringList items = answer.value_or(QStringList());
    m_frame->setBusy(false);
    m_list->addItems(items);
    m_frame->setEmptyText(whyEmpty(answer));
    m_list->setCurrentRow(int(items.indexOf(chosen)));
    m_list->scrollToItem(m_list->currentItem());
}

QString SelectFromLibraryDialog::value() const
{
    return m_list->currentItem() ? m_list->currentItem()->text() : QString();
}

SelectFromListDialog::SelectFromListDialog(const EditorRequest &request)
    : ValueDialog(request, {640, 460}), m_offered(new QListWidget), m_chosen(new QListWidget), m_frame(new PaneFrame(m_offered)),
      m_editor(request.editorId)
{
    m_offered->setObjectName(u"offered"_s);
    m_offered->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_chosen->setObjectName(u"chosen"_s);
    m_chosen->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_chosen->setDragDropMode(QAbstractItemView::InternalMove);
    const XMLValueProcessor document(request.value);
    if (document.valueType() == m_editor)
        m_chosen->addItems(document.values());
    auto *add = new QToolButton, *remove = new QToolButton;
    add->setIcon(icon(u"chevron-right"_s));
    add->setToolTip(tr("Add"));
    add->setObjectName(u"add"_s);
    remove->setIcon(icon(u"chevron-left"_s));
    remove->setToolTip(tr("Remove"));
    remove->setObjectName(u"remove"_s);
    auto *left = new QVBoxLayout, *middle = new QVBoxLayout;
    left->addWidget(searchFor(m_offered, [this] { take(); }));
    left->addWidget(m_frame, 1);
    middle->addStretch();
    middle->addWidget(add);
    middle->addWidget(remove);
    middle->addStretch();
    auto *row = new QHBoxLayout;
    row->addLayout(left, 1);
    row->addLayout(middle);
    row->addWidget(m_chosen, 1);
    content()->addLayout(row, 1);
    connect(add, &QToolButton::clicked, this, &SelectFromListDialog::take);
    connect(m_offered, &QListWidget::itemDoubleClicked, this, &SelectFromListDialog::take);
    const auto giveBack = [this] { qDeleteAll(m_chosen->selectedItems()); };
    connect(remove, &QToolButton::clicked, this, giveBack);
    connect(m_chosen, &QListWidget::itemDoubleClicked, this, giveBack, Qt::QueuedConnection);
    fill(offeredBy(request));
}

QFuture<void> SelectFromListDialog::fill(QFuture<QStringList> offered)
{
    m_frame->setBusy(true);
    const auto answer = co_await offered;
    m_frame->setBusy(false);
    m_offered->addItems(answer.value_or(QStringList()));
    m_frame->setEmptyText(whyEmpty(answer));
}

void SelectFromListDialog::take()
{
    for (const QListWidgetItem *item : m_offered->selectedItems())
        if (m_editor == "askplugin2"_L1 || m_chosen->findItems(item->text(), Qt::MatchExactly).isEmpty())
            m_chosen->addItem(item->text());
}

QString SelectFromListDialog::value() const
{
    QStringList items;
    for (int i = 0; i < m_chosen->count(); ++i)
        items << m_chosen->item(i)->text();
    return items.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(m_editor, items);
}

} // namespace GuiLib
