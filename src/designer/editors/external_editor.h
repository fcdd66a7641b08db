#pragma once

#include "designer/properties/editor_table.h"

class QWidget;

namespace GuiLib {

// The program that the element's definition names edits a copy of the file; the copy's path is the new value. Dismissed, or the
// program failed: the old value.
QFuture<QString> runExternalEditor(QWidget &parent, EditorRequest request);

} // namespace GuiLib
