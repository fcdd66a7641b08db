#pragma once

#include "designer/properties/editor_table.h"
#include "designer/widgets/dialogs.h"

namespace GuiLib {

// Edits one value. Its place and size are remembered by field.
class ValueDialog : public DialogFrame
{
    Q_OBJECT

public:
    ValueDialog(const EditorRequest &request, QSize usual);

    // The value as it is to be stored.
    virtual QString value() const = 0;

    // Other fields of the same object that the user has changed here, by their tags.
    virtual QMap<QString, QString> extraValues() const { return {}; }

protected:
    const EditorRequest &request() const { return m_request; }

    // Edits a text or condition with variables that is a part of this value, with the same sample jobs. The editor is
    // "sltextwithvar" or "conditionwithvar". When it is dismissed, the text comes back as it was.
    QFuture<QString> editWithVariables(QString editorId, QString text);

private:
    const EditorRequest m_request;
};

// The key under which the settings keep what belongs to this field and editor.
QString placeKey(const EditorRequest &request);

// The value, unless it is a value document or a condition, or stands for something, as "None" does.
QString plainText(const EditorRequest &request);

} // namespace GuiLib
