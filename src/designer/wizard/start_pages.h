#pragma once

#include "designer/wizard/wizard_page.h"

#include <QFuture>

class QLineEdit;
class QListWidget;
class QPlainTextEdit;

namespace Pictora {

// OwnProgram is the wizard program of a customised edition.
enum class FlowStart { Blank, ReceiveAndSort, Samples, OwnProgram };

// Asks what kind of flow is to be made.
class StartPage : public WizardPage
{
    Q_OBJECT

public:
    explicit StartPage(bool hasSamples);
    FlowStart start() const;

signals:
    // The user has double-clicked a start.
    void chosen();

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

// Offers the flows that come with the program.
class SamplesPage : public WizardPage
{
    Q_OBJECT

public:
    SamplesPage();

    // True when the program came without any.
    static bool isEmpty();

    // The packages that are ticked.
    QStringList files() const;

    // The only error is that the samples are still being read.
    QString error() const override;

private:
    QFuture<void> listSamples();
    void tickAll(bool tick);

    QListWidget *m_samples;
    QPlainTextEdit *m_description;
    bool m_isListed = false;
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
