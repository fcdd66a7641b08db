/*
 * Joins the sample jobs, the list of variables and the sample values into the base of two kinds of
 * dialog. A subclass adds its own widgets, calls finishLayout() once after that, and reports each
 * check of its value through showState(). A change of job, variable or value restarts one timer,
 * whose timeout runs askForValues().
 */
#include "designer/editors/variables_dialog.h"

#include "designer/editors/sample_jobs_view.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QLabel>
#include <QTimer>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using ZECore::Variable, ZECore::VariableManager;

namespace GuiLib {

VariablesDialog::VariablesDialog(const EditorRequest &request, VariablesView::Use use, QSize usual)
    : ValueDialog(request, usual), m_isCondition(use == VariablesView::Use::InCondition),
      m_jobs(new SampleJobsView(u"VariablesDlg"_s)), m_jobsTitle(headingLabel(tr("Sample jobs"), m_jobs)),
      m_variables(new VariablesView(use, request.owner)),
      m_sample(new SampleValue(m_isCondition ? tr("Value of the condition") : tr("Value of the text"), u"sampleValue"_s)),
      m_warning(new QLabel), m_pause(new QTimer(this))
{
    content()->setSpacing(space());
    content()->addWidget(m_jobsTitle);
    content()->addWidget(m_jobs);
    content()->addSpacing(space());
    content()->addWidget(m_variables, 3);
    content()->addSpacing(space());
    // Hidden until the jobs are known, since showJob() decides whether there is anything to show.
    m_jobsTitle->hide();
    m_jobs->hide();
    m_warning->setObjectName(u"warning"_s);
    m_warning->setTextFormat(Qt::PlainText);
    m_warning->setWordWrap(true);
    QPalette colours;
    colours.setColor(QPalette::WindowText, tone(Tone::WarningText));
    m_warning->setPalette(colours);
    m_pause->setSingleShot(true);
    m_pause->setInterval(200ms);
    connect(m_pause, &QTimer::timeout, this, &VariablesDialog::askForValues);
    connect(m_jobs, &SampleJobsView::jobChanged, this, &VariablesDialog::showJob);
    // Starting a running timer begins its 200 ms anew, so a burst of changes leads to one
    // question.
    connect(m_variables, &VariablesView::variableChanged, m_pause, qOverload<>(&QTimer::start));
    connect(m_variables, &VariablesView::sampleJobChosen, m_jobs, &SampleJobsView::restoreSelection);
}

void VariablesDialog::finishLayout()
{
    content()->addWidget(m_sample);
    content()->addWidget(m_warning);
    // Comes last because the answer leads to showJob(), which shows or hides the widgets. A
    // request without an owner is fine: load() then reports an empty list.
    m_jobs->load(request().owner);
}

// Runs on each change of the chosen job and also when none were found. The sample values are
// hidden along with the list, as they mean nothing without a job.
void VariablesDialog::showJob()
{
    for (QWidget *widget : std::initializer_list<QWidget *>{m_jobsTitle, m_jobs, m_sample, &m_variables->sampleValue()})
        widget->setVisible(!m_jobs->isEmpty());
    m_pause->start();
}

void VariablesDialog::showState(const QString &error, const QList<Variable> &used, Fault fault)
{
    const QStringList names = VariableManager::instance().namesOfUnknown(used);
    m_warning->setText(tr("%1 - unknown variable(s)").arg(names.join("; "_L1)));
    m_warning->setVisible(!names.isEmpty());
    // Stricter than the error that is shown: an unknown variable sets no error, but it keeps the
    // whole value from being sent for a sample.
    m_isValid = error.isEmpty() && names.isEmpty();
    setError(error, fault);
    m_pause->start();
}

QFuture<void> VariablesDialog::askForValues()
{
    const std::optional<SampleJob> job = m_jobs->job();
    // A question is still out, so try again after another pause. The changes made in the meantime
    // are then picked up from the current state.
    if (m_isAsking)
        m_pause->start();
    if (m_isAsking || !job)
        co_return;
    const Variable variable = m_variables->currentVariable();
    const bool hasVariable = !variable.name.isEmpty();
    const bool hasValue = m_isValid && !value().isEmpty();
    // The order matters for the answer: the chosen variable comes first and the whole value last,
    // and either may be missing.
    QStringList texts;
    if (hasVariable)
        texts << VariableManager::formatVariable(variable);
    if (hasValue)
        texts << value();
    QStringList values;
    if (!texts.isEmpty()) {
        const QString property = request().tag;
        // Only the whole value can be a condition. When just the variable is sent, the last text
        // is an ordinary one.
        const bool lastIsCondition = m_isCondition && hasValue;
        m_isAsking = true;
        const auto answer = co_await request().owner->sampleValues(texts, *job, property, lastIsCondition);
        m_isAsking = false;
        values = answer.value_or(QStringList());
    }
    // With both texts sent, the variable's value is at 0 and the whole one at 1. With the whole
    // value alone, the size is 1 and its place is 0. The flags are those from before the question,
    // so they match the answer, and a missing entry reads as an empty text.
    m_variables->sampleValue().setValue(hasVariable ? values.value(0) : QString());
    m_sample->setValue(hasValue ? values.value(texts.size() - 1) : QString());
}

} // namespace GuiLib
