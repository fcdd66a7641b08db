/*
 * Joins the search field and the element tree into one pane. Changes in the search, the catalogue
 * or the tree's settings all lead to showElements, which reads the terms afresh and fills the tree
 * with groups or matches. An element chosen in the tree, or found with Return, is passed on
 * through elementChosen.
 */
#include "designer/elements/elements_pane.h"

#include "designer/elements/application_commands.h"
#include "designer/elements/element_tree.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/search_field.h"

using namespace Qt::StringLiterals;

namespace Pictora {

// The members are initialised in the order of the header: m_search has to exist before it can add
// the two options, and m_tree before the frame that holds it.
ElementsPane::ElementsPane(ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog,
                           QWidget *parent)
    : QWidget(parent), m_catalogue(catalogue),
      m_search(new SearchWidgetBase(tr("Search elements"), u"ElementsPane/SearchHistory"_s)),
      m_keywords(m_search->addOption(tr("&Search keywords"), true)),
      m_sorted(m_search->addOption(tr("&Sort alphabetically"), false)),
      m_tree(new ElementTree(catalogue, *new ApplicationCommands(catalogue, connection, dialog, this))),
      m_frame(new GuiLib::PaneFrame(m_tree))
{
    m_search->setToolTip(tr("Enter text to search elements using its name and keywords"));
    m_search->layOutAbove(*m_frame, *this);

    connect(m_search, &SearchWidgetBase::search, this, &ElementsPane::showElements);
    connect(&catalogue, &ElementCatalogue::changed, this, &ElementsPane::showElements);
    connect(m_tree, &ElementTree::settingsChanged, this, &ElementsPane::showElements);
    connect(m_tree, &ElementTree::elementChosen, this, &ElementsPane::elementChosen);
    connect(m_search, &SearchWidgetBase::downPressed, this, [this] {
        m_tree->selectFirstElement();
        m_tree->setFocus(Qt::TabFocusReason);
    });
    // With an empty field Return does nothing, although the tree shows elements then.
    connect(m_search, &QLineEdit::returnPressed, this, [this] {
        const QStringList terms = m_search->terms();
        const QString type = terms.isEmpty() ? QString() : m_tree->selectFirstElement(terms);
        if (!type.isEmpty())
            emit elementChosen(type);
    });
    showElements();
}

void ElementsPane::showElements()
{
    const QStringList terms = m_search->terms();
    // Sorting applies to search results only; the groups keep the catalogue's order.
    m_sorted->setEnabled(!terms.isEmpty());
    if (terms.isEmpty()) {
        // Clears the message that a search without matches may have left.
        m_frame->setEmptyText({});
        return m_tree->showGroups();
    }
    QList<ElementType> found = m_catalogue.search(terms, m_keywords->isChecked());
    // Compares the translated names by the rules of the locale. Unsorted results stay in the order
    // that the catalogue returned.
    if (m_sorted->isChecked())
        std::sort(found.begin(), found.end(), [](const ElementType &one, const ElementType &other) {
            return one.shownName().localeAwareCompare(other.shownName()) < 0;
        });
    m_tree->showList(found);
    m_frame->setEmptyText(found.isEmpty() ? tr("No element matches.") : QString());
}

} // namespace Pictora
