#pragma once

#include "designer/properties/editor_table.h"
#include "designer/widgets/dialogs.h"

namespace GuiLib {

class ValueDialog : public DialogFrame // edits one value; its place and size are remembered by field
{
    Q_OBJECT

public:
    ValueDialog(const EditorRequest &request, QSize usual);
    virtual QString value() const = 0; // to be stored
};

QString placeKey(const EditorRequest &request);  // in the settings
QString plainText(const EditorRequest &request); // the value, unless it is a document or stands for something: "None"

} // namespace GuiLib
