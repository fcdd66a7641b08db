#pragma once

#include "designer/properties/editor_table.h"

class QWidget;

namespace GuiLib {

// Opens the dialog of the request's editor. Dismissed: the value and its editor as they were.
QFuture<EditedValue> runPropertyEditor(QWidget &parent, EditorRequest request);

} // namespace GuiLib
