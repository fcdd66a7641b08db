#pragma once

#include "designer/properties/editor_table.h"
#include "designer/widgets/dialogs.h"

namespace GuiLib {

class ValueDialog : public DialogFrame // edits one value; its place is remembered by field
{
    Q_OBJECT

public:
    explicit ValueDialog(const EditorRequest &request);
    virtual QString value() const = 0; // to be stored
};

QString placeKey(const EditorRequest &request); // in the settings

} // namespace GuiLib
