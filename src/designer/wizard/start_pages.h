#pragma once

#include "designer/wizard/wizard_page.h"

class QLineEdit;
class QListWidget;
class QPlainTextEdit;

namespace Pictora {

enum class FlowStart { Blank, ReceiveAndSort, Samples, OwnProgram }; // the last one: a customised edition's

class StartPage : public WizardPage // what kind of flow
{
    Q_OBJECT

public:
    explicit StartPage(bool hasSamples);
    FlowStart start() const;

signals:
    void chosen(); // by a double click or Return

private:
    QListWidget *m_starts;
};

class NamePage : public WizardPage
{
    Q_OBJECT

public:
    NamePage();
    void initializePage() override;
    QString summaryText() const override;
    void applyToFlow(FlowDraft &draft) const override;

private:
    QLineEdit *m_name;
    QPlainTextEdit *m_description;
};

class SamplesPage : public WizardPage // flows that come with the program
{
    Q_OBJECT

public:
    SamplesPage();
    bool isEmpty() const;
    QStringList files() const; // those ticked

private:
    void tickAll(bool tick);

    QListWidget *m_samples;
    QPlainTextEdit *m_description;
};

class SummaryPage : public WizardPage
{
    Q_OBJECT

public:
    SummaryPage();
    void showSummary(const QString &text);

private:
    QPlainTextEdit *m_summary;
};

} // namespace Pictora
