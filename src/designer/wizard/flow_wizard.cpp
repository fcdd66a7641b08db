#include "designer/wizard/flow_wizard.h"

#include "designer/widgets/dialogs.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/screen_room.h"
#include "designer/widgets/tones.h"
#include "designer/wizard/receive_pages.h"
#include "designer/wizard/sorting_pages.h"
#include "env/env_manager.h"
#include "platform/process.h"

#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::space;

namespace Pictora {

FlowWizard::FlowWizard(QWidget *parent)
    : QDialog(parent), m_samples(new SamplesPage), m_start(new StartPage(!SamplesPage::isEmpty())), m_summary(new SummaryPage),
      m_stack(new QStackedWidget), m_previous(new QPushButton(tr("< Previous"))), m_next(new QPushButton(tr("Next >"))),
      m_finish(new QPushButton(tr("Finish"))), m_error(new QLabel)
{
    setWindowTitle(tr("Create new flow"));
    setObjectName(u"flowWizard"_s);
    auto *name = new NamePage;
    auto *sorting = new SortingPage;
    m_blank = {m_start, name, m_summary};
    m_receiveAndSort = {m_start,  name, new FtpReceivePage, new MailReceivePage, sorting, new NotificationPage(*sorting),
                        m_summary};
    for (WizardPage *page : m_receiveAndSort + QList<WizardPage *>{m_samples}) {
        m_stack->addWidget(page);
        connect(page, &WizardPage::changed, this, &FlowWizard::updateButtons);
    }
    auto *cancel = new QPushButton(tr("Cancel"));
    GuiLib::pressOnReturn(*cancel);
    GuiLib::pressOnReturn(*m_previous);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(m_previous, &QPushButton::clicked, this, [this] { showPage(int(m_pages.indexOf(current())) - 1); });
    connect(m_next, &QPushButton::clicked, this, &FlowWizard::next);
    connect(m_finish, &QPushButton::clicked, this, &FlowWizard::finish);
    connect(m_start, &StartPage::changed, this, &FlowWizard::chooseStart);
    connect(m_start, &StartPage::chosen, this, [this] { forwardButton()->click(); });

    m_error->setObjectName(u"error"_s);
    m_error->setTextFormat(Qt::PlainText);
    m_error->setWordWrap(true);
    QPalette colours = m_error->palette();
    // It names what is still missing, also before the first key.
    colours.setColor(QPalette::WindowText, GuiLib::tone(GuiLib::Tone::WarningText));
    m_error->setPalette(colours);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(space());
    buttons->addWidget(m_error, 1);
    for (QPushButton *button : {m_previous, m_next, m_finish, cancel})
        buttons->addWidget(button);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(space(5), space(5), space(5), space(4));
    layout->setSpacing(space(4));
    layout->addWidget(m_stack, 1);
    layout->addLayout(buttons);
    const QSize room = GuiLib::roomOnScreen(*this);
    if (const QSize least = layout->totalMinimumSize(); least != least.boundedTo(room)) {
        layout->removeWidget(m_stack);
        layout->insertWidget(0, GuiLib::scrollAreaFor(m_stack), 1);
    }
    resize(QSize(space(205), space(145)).boundedTo(room));
    chooseStart();
    m_start->setFocus();
}

WizardPage *FlowWizard::current() const
{
    return static_cast<WizardPage *>(m_stack->currentWidget());
}

QPushButton *FlowWizard::forwardButton() const
{
    return m_next->isEnabled() ? m_next : m_finish;
}

void FlowWizard::chooseStart()
{
    switch (m_start->start()) {
    case FlowStart::Blank:
        m_pages = m_blank;
        break;
    case FlowStart::ReceiveAndSort:
        m_pages = m_receiveAndSort;
        break;
    case FlowStart::Samples:
        m_pages = {m_start, m_samples};
        break;
    case FlowStart::OwnProgram:
        m_pages = {m_start};
    }
    updateButtons();
}

void FlowWizard::showPage(int index)
{
    m_stack->setCurrentWidget(m_pages[index]);
    updateButtons();
    if (current()->focusProxy())
        current()->setFocus();
    else
        forwardButton()->setFocus();
}

void FlowWizard::next()
{
    const int index = int(m_pages.indexOf(current())) + 1;
    m_pages[index]->initializePage();
    if (m_pages[index] == m_summary) {
        QString text;
        for (const WizardPage *page : m_pages)
            text += page->summaryText();
        m_summary->showSummary(text);
    }
    showPage(index);
}

void FlowWizard::updateButtons()
{
    const bool isLast = current() == m_pages.last();
    const QString error = current()->error();
    QString anyError = error;
    for (const WizardPage *page : std::as_const(m_pages))
        if (anyError.isEmpty())
            anyError = page->error();
    m_error->setText(GuiLib::breakable(anyError)); // a long name in it must not widen the dialog
    m_next->setDefault(!isLast);
    m_finish->setDefault(isLast);
    // Qt would give the keyboard to the next button, which may be Cancel.
    GuiLib::setButtonEnabled(*m_previous, current() != m_start, *current());
    GuiLib::setButtonEnabled(*m_next, !isLast && error.isEmpty(), *current());
    GuiLib::setButtonEnabled(*m_finish, anyError.isEmpty(), *current());
}

void FlowWizard::finish()
{
    switch (m_start->start()) {
    case FlowStart::Samples:
        m_sampleFiles = m_samples->files();
        break;
    case FlowStart::OwnProgram:
        if (const QString program = ZECore::EnvManager::instance()->getFlowWizardAppPath();
            !SystemProcess::startDetached(program, {}))
            GuiLib::tell(windowTitle(), tr("Failed to start '%1'").arg(program));
        break;
    default: {
        FlowDraft draft;
        for (const WizardPage *page : m_pages)
            page->applyToFlow(draft);
        m_flow = draft.builder.flow();
    }
    }
    accept();
}

} // namespace Pictora
