#pragma once

#include "designer/editors/value_dialog.h"
#include "designer/widgets/entry_list.h"

namespace GuiLib {

// Private data, global data or datasets: a list of values under tags, with a scope for global data and a model for datasets.
class DataFieldsDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit DataFieldsDialog(const EditorRequest &request);
    QString value() const override;

private:
    void check();
    QFuture<void> chooseBackingFile();

    const bool m_isGlobal;
    EntryList *m_entries;
};

} // namespace GuiLib
