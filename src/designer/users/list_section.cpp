#include "designer/users/list_section.h"

#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using GuiLib::space;

namespace Pictora {

ListSection::ListSection(const QString &heading, const QStringList &columns, const QString &addText, const QString &headerKey)
    : m_list(makeSortedList(columns, headerKey)), m_add(new QPushButton(addText)), m_remove(new QPushButton(tr("Remove"))),
      m_title(GuiLib::headingLabel({})), m_form(new QWidget), m_hint(new QLabel)
{
    m_hint->setObjectName(u"hint"_s);
    m_hint->setForegroundRole(QPalette::PlaceholderText);
    m_hint->hide();
    m_title->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    setFocusProxy(m_list);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(space(2));
    buttons->addWidget(m_add);
    buttons->addWidget(m_remove);
    buttons->addStretch();
    auto *grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(space(6));
    grid->setVerticalSpacing(space(2));
    grid->addWidget(GuiLib::headingLabel(heading, m_list), 0, 0);
    grid->addWidget(m_list, 1, 0);
    grid->addLayout(buttons, 2, 0);
    grid->addWidget(m_title, 0, 1);
    grid->addWidget(m_form, 1, 1, 2, 1);
    grid->addWidget(m_hint, 1, 1, Qt::AlignTop);
    grid->setRowStretch(1, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 3);
}

void ListSection::setHint(const QString &hint)
{
    m_hint->setText(hint);
    m_hint->setHidden(hint.isEmpty());
    m_form->setVisible(hint.isEmpty());
}

QTreeWidget *makeSortedList(const QStringList &columns, const QString &headerKey)
{
    auto *list = new QTreeWidget;
    list->setRootIsDecorated(false);
    list->setUniformRowHeights(true);
    list->setHeaderLabels(columns);
    list->setHeaderHidden(columns.size() == 1);
    list->header()->setSectionsMovable(false);
    list->setSortingEnabled(true);
    list->sortByColumn(0, Qt::AscendingOrder);
    if (!headerKey.isEmpty()) {
        QList<GuiLib::FittedColumn> fitted(columns.size(), {.usualText = GuiLib::usualFlow, .leastShare = 0.6});
        (new GuiLib::FittedColumns(*list->header(), 0, fitted))->keep(headerKey);
    }
    return list;
}

} // namespace Pictora
