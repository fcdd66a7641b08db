#pragma once

#include "designer/properties/editor_table.h"

#include <QTreeView>

namespace GuiLib {

class PropertiesExplorer : public QTreeView
{
public:
    explicit PropertiesExplorer(EditorRunner runner);
    void showProperties(std::unique_ptr<PropertyCollection> properties);
    void refresh(); // values in place; rows only where they changed
};

} // namespace GuiLib
