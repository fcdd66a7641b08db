#pragma once

#include "designer/editors/value_dialog.h"
#include "designer/editors/variables_view.h"

class QLabel;
class QTimer;

namespace GuiLib {

class SampleJobsView;

// What the dialogs for texts and for conditions share: the sample jobs on top, the variables below them, and the sample values
// of the chosen variable and of the whole value. The server is asked a moment after the last change, never twice at once.
class VariablesDialog : public ValueDialog
{
    Q_OBJECT

protected:
    VariablesDialog(const EditorRequest &request, VariablesView::Use use, QSize usual);

    VariablesView &variables() { return *m_variables; }

    // Adds the sample value and the warning below what the subclass has added, and looks for sample jobs.
    void finishLayout();

    // Shows the outcome of checking the whole value. An error turns OK off; unknown variables are only warned of.
    void showState(const QString &error, const QList<ZECore::Variable> &used, Fault fault = Fault::Wrong);

private:
    void showJob();
    QFuture<void> askForValues();

    const bool m_isCondition;
    SampleJobsView *m_jobs;
    QLabel *m_jobsTitle;
    VariablesView *m_variables;
    SampleValue *m_sample;
    QLabel *m_warning;
    QTimer *m_pause;
    bool m_isValid = false;
    bool m_isAsking = false;
};

} // namespace GuiLib
