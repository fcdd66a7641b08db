#pragma once

#include "designer/properties/editor_table.h"

class QWidget;

namespace GuiLib {

// Opens the dialog of the request's editor. When that is dismissed, the value and its editor come back as they were.
QFuture<EditedValue> runPropertyEditor(QWidget &parent, EditorRequest request);

} // namespace GuiLib
