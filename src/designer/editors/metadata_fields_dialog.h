#pragma once

#include "designer/editors/value_dialog.h"
#include "designer/widgets/entry_list.h"

namespace GuiLib {

// The fields that users fill in at a submit point or checkpoint, or those that a checkpoint displays, whose values are
// calculated. Attributes that the dialog does not show stay as they were stored.
class MetadataFieldsDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit MetadataFieldsDialog(const EditorRequest &request);
    QString value() const override;

private:
    void offerChoices();
    void check();
    QFuture<void> defineVariables();

    const bool m_isDisplayed;
    EntryList *m_entries;
};

} // namespace GuiLib
