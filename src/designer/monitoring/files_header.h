#pragma once

#include "designer/properties/property.h"

#include <QHeaderView>

#include <functional>

class QTreeView;

namespace GuiLib {
class FittedColumns;
}

namespace Pictora {

class FilesModel;

// The header of the files pane with its menu. The folders of elements and plain folders each have a layout of their own, and
// plain folders only the four columns that every file has.
class FilesHeader : public QHeaderView
{
    Q_OBJECT

public:
    // Gives the sample jobs for defining a custom column.
    using Samples = std::function<std::shared_ptr<GuiLib::IPropertyParent>()>;

    // Becomes the header of the view, which shows the model.
    FilesHeader(QTreeView &view, FilesModel &files, Samples samples);

    void showJobColumns(bool areShown);

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void restoreLayout();
    bool isChosen(int column) const;
    QFuture<void> askForTitle(int column);
    QFuture<void> askForValue(int column, QString editor, QString title);

    QTreeView &m_view;
    FilesModel &m_files;
    const Samples m_samples;
    GuiLib::FittedColumns *m_columns;
    bool m_hasJobColumns = true;
};

} // namespace Pictora
