#pragma once

#include "designer/wizard/start_pages.h"

#include <QDialog>

class QLabel;
class QPushButton;
class QStackedWidget;

namespace Pictora {

// "Create new flow": a few questions, and a flow that answers them. Finish works on every page; a page that was never seen
// contributes what most people want.
class FlowWizard : public QDialog
{
    Q_OBJECT

public:
    explicit FlowWizard(QWidget *parent);

    // Null when the sample files, if any, are to be imported instead.
    std::shared_ptr<ZECore::Flow> flow() const { return m_flow; }

    QStringList sampleFiles() const { return m_sampleFiles; }

private:
    WizardPage *current() const;

    // Next, or Finish where there is no next page to go to.
    QPushButton *forwardButton() const;

    void chooseStart();
    void showPage(int index);
    void next();
    void finish();
    void updateButtons();

    SamplesPage *m_samples;
    StartPage *m_start;
    SummaryPage *m_summary;

    // The pages of the two starts that make a flow, and those of the chosen start.
    QList<WizardPage *> m_blank;
    QList<WizardPage *> m_receiveAndSort;
    QList<WizardPage *> m_pages;

    QStackedWidget *m_stack;
    QPushButton *m_previous;
    QPushButton *m_next;
    QPushButton *m_finish;
    QLabel *m_error;
    std::shared_ptr<ZECore::Flow> m_flow;
    QStringList m_sampleFiles;
};

} // namespace Pictora

using Pictora::FlowWizard;
