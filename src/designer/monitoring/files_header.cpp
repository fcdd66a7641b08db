/*
 * Builds the header of the files pane and its context menu, and keeps one column layout for job
 * folders and one for plain folders. The constructor ties header, view and width keeper together,
 * and restoreLayout() then loads the layout of the current mode, also after each change of mode.
 * Menu choices either change a column's visibility here and in the settings, or open a dialog
 * whose result goes to the model.
 */
#include "designer/monitoring/files_header.h"

#include "designer/editors/property_editor.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/fitted_columns.h"
#include "env/xml_values.h"

#include <QContextMenuEvent>
#include <QTreeView>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace Pictora {

namespace {

QString shownColumnKey(int column)
{
    return u"FilesPane/ShownColumn/"_s + FilesColumns::id(column);
}

} // namespace

FilesHeader::FilesHeader(QTreeView &view, FilesModel &files, Samples samples)
    : QHeaderView(Qt::Horizontal), m_view(view), m_files(files), m_samples(std::move(samples))
{
    setSectionsMovable(true);
    setStretchLastSection(true);
    setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    // Comes before sorting is enabled, because the view connects its sorting to the header it has
    // at that time.
    view.setHeader(this);
    view.setSortingEnabled(true);
    view.sortByColumn(FilesModel::Name, Qt::AscendingOrder);
    // Room in the name column for the branch marks and the icon, which the sample text doesn't
    // include.
    const int iconInTree = 3 * view.indentation();
    // Each column starts with the sample text of an element name, and the lines below replace it
    // where the content is of another kind.
    QList<GuiLib::FittedColumn> columns(FilesModel::columns, {.usualText = GuiLib::usualElement});
    columns[FilesModel::Name] = {.usualText = GuiLib::usualJob, .roomBeside = iconInTree};
    columns[FilesModel::Size].usualText = GuiLib::usualSize();
    columns[FilesModel::Type].usualText = GuiLib::usualType;
    columns[FilesModel::Prefix].usualText = GuiLib::usualPrefix;
    for (const int column : {FilesModel::Modified, FilesModel::WaitingSince, FilesModel::EnteredState, FilesModel::Submitted})
        columns[column].usualText = GuiLib::usualTime();
    m_columns = new GuiLib::FittedColumns(*this, FilesModel::Name, columns);
    restoreLayout();
}

void FilesHeader::showJobColumns(bool areShown)
{
    // Without a change of mode there is nothing to load, and columns keep their present state.
    if (areShown == m_hasJobColumns)
        return;
    m_hasJobColumns = areShown;
    restoreLayout();
}

void FilesHeader::restoreLayout()
{
    m_columns->keep(m_hasJobColumns ? u"FilesPane_BackingMode"_s : u"FilesPane_UsualMode"_s);
    // Runs after keep(), so that the rule of the mode decides which columns are visible. For plain
    // folders those are columns 0 to 3.
    for (int column = 0; column < FilesModel::columns; ++column)
        setSectionHidden(column, m_hasJobColumns ? !isChosen(column) : column > FilesModel::Modified);
    // Reads the indicator after the layout has been switched, so that the rows follow the column
    // the header now marks.
    m_view.sortByColumn(sortIndicatorSection(), sortIndicatorOrder());
}

bool FilesHeader::isChosen(int column) const
{
    // Without a stored choice, columns 0 to 5 and the first custom one, 11, are visible, while 6
    // to 10 and 12 to 15 are not. Name ignores the setting.
    const bool isShownAtFirst = column <= FilesModel::WaitingSince || column == FilesModel::FirstCustom;
    return column == FilesModel::Name || GuiLib::readDesignerSetting(shownColumnKey(column), isShownAtFirst).toBool();
}

void FilesHeader::contextMenuEvent(QContextMenuEvent *event)
{
    // This is -1 to the right of the last column, which then counts as not custom and disables the
    // entries that need a column.
    const int clicked = logicalIndexAt(event->pos());
    const bool isCustom = clicked >= FilesModel::FirstCustom;
    auto *menu = new GuiLib::PaneMenu(this);
    menu->add("refresh", tr("Refresh"), true, [this] { m_files.refresh(); });
    menu->addSeparator();
    menu->add("", tr("Set column header"), isCustom, [this, clicked] { askForTitle(clicked); });
    QMenu *values = menu->addMenu(tr("Set column value"));
    values->setEnabled(isCustom);
    const std::pair<QString, QString> editors[] = {{XMLValues::EDITOR_SLTEXTWITHVAR, tr("Define text with variables")},
                                                   {XMLValues::EDITOR_CONDITIONWITHVAR, tr("Define condition with variables")}};
    // The editor is captured by copy, since popup() returns at once and this array is gone when
    // the user chooses.
    for (const auto &editor : editors)
        values->addAction(editor.second, this, [this, clicked, editor] { askForValue(clicked, editor.first, editor.second); });
    QMenu *shown = menu->addMenu(tr("Show columns"));
    shown->setEnabled(m_hasJobColumns);
    for (int column = 0; column < FilesModel::columns; ++column) {
        QString title = m_files.headerData(column, Qt::Horizontal).toString();
        // A renamed column is listed as "Custom 1: Proof", so that users still see which one it
        // is.
        if (column >= FilesModel::FirstCustom && !m_files.titles().customTitle(column).isEmpty())
            title = FilesColumns::id(column) + u": "_s + title;
        // A single & in a menu text would mark a shortcut letter and vanish. The function is
        // called when the user triggers the entry, so setChecked() below doesn't write settings.
        QAction *entry = shown->addAction(title.replace(u'&', "&&"_L1), this, [this, column](bool isOn) {
            setSectionHidden(column, !isOn);
            GuiLib::writeDesignerSetting(shownColumnKey(column), isOn);
        });
        entry->setCheckable(true);
        entry->setChecked(isChosen(column));
        entry->setEnabled(column != FilesModel::Name);
    }
    menu->addResetColumns(*m_columns);
    menu->popup(event->globalPos());
}

QFuture<void> FilesHeader::askForTitle(int column)
{
    const QFuture<QString> asked = GuiLib::askForText(*this, tr("Enter header name"), tr("Enter the name for a custom header"),
                                                      m_files.headerData(column, Qt::Horizontal).toString());
    const auto title = co_await asked;
    // A dismissed dialog changes nothing, while an accepted empty text brings back the usual
    // title.
    if (title)
        m_files.setCustomTitle(column, title->trimmed());
}

QFuture<void> FilesHeader::askForValue(int column, QString editor, QString title)
{
    const ZECore::JobInfoPair before = m_files.titles().customValue(column);
    GuiLib::EditorRequest request;
    request.editorId = editor;
    // An expression made with the other editor is not offered, so the dialog then starts empty.
    request.value = before.editorType == editor ? before.expression : QString();
    request.title = title;
    request.ownerType = u"FilesPane"_s;
    request.tag = FilesColumns::id(column);
    request.name = m_files.headerData(column, Qt::Horizontal).toString();
    request.owner = m_samples();

    // The request names no editor in force, and so neither does the answer of a dismissed dialog.
    const auto edited = co_await GuiLib::runPropertyEditor(*this, request);
    // An emptied value also clears the editor's name, so that the column counts as undefined and
    // not as an empty expression.
    if (edited && edited->editor == editor)
        m_files.setCustomValue(column, {edited->value.isEmpty() ? QString() : editor, edited->value});
}

} // namespace Pictora
