#pragma once

#include "designer/properties/editor_table.h"

namespace GuiLib {

// Opens the dialog of the request's editor. Cancelled: nothing is to change.
QFuture<EditedValue> runPropertyEditor(QWidget &parent, EditorRequest request);

} // namespace GuiLib
