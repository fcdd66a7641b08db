/*
 * Shows what a text or condition gives for a job that the user picks. The constructor starts
 * findJobs(), which fills the box and shows the widget if there are jobs. setText() and a new
 * choice restart a short timer, and its timeout runs ask(), which questions the owner.
 */
#include "designer/editors/sample_value.h"

#include "designer/widgets/await.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>

namespace GuiLib {

// Without an owner no jobs are looked for, so the widget stays hidden and m_owner is never used.
SampleValue::SampleValue(std::shared_ptr<IPropertyParent> owner, const QString &propertyName, bool isCondition)
    : m_owner(std::move(owner)), m_propertyName(propertyName), m_isCondition(isCondition), m_choice(new QComboBox),
      m_value(new QLabel), m_pause(new QTimer(this))
{
    m_value->setObjectName(QStringLiteral("sampleValue"));
    m_value->setTextFormat(Qt::PlainText);
    m_value->setWordWrap(true);
    m_value->setTextInteractionFlags(Qt::TextSelectableByMouse);
    auto *form = new QFormLayout(this);
    form->setContentsMargins(0, 0, 0, 0);
    form->addRow(tr("Sample job"), m_choice);
    form->addRow(tr("Sample value"), m_value);
    hide();
    m_pause->setSingleShot(true);
    m_pause->setInterval(200);
    connect(m_pause, &QTimer::timeout, this, &SampleValue::ask);
    // Unlike currentIndexChanged, activated comes only from the user, so filling the box asks
    // nothing.
    connect(m_choice, &QComboBox::activated, m_pause, qOverload<>(&QTimer::start));
    if (m_owner)
        findJobs();
}

QFuture<void> SampleValue::findJobs()
{
    const auto jobs = co_await m_owner->sampleJobs();
    m_jobs = jobs.value_or(QList<SampleJob>());
    for (const SampleJob &job : m_jobs)
        m_choice->addItem(job.name);
    setVisible(!m_jobs.isEmpty());
    // A text set before the jobs arrived was only stored. Setting it again starts the timer for
    // it.
    setText(m_text);
}

void SampleValue::setText(const QString &text)
{
    m_text = text;
    if (!m_jobs.isEmpty())
        m_pause->start();
}

QFuture<void> SampleValue::ask()
{
    // Nothing is lost by leaving: the running question compares text and job when its answer
    // comes, and starts the timer again if either has changed.
    if (m_isAsking)
        co_return;
    m_isAsking = true;
    const QString text = m_text;
    const int job = m_choice->currentIndex();
    const QStringList texts(text);
    const auto values = co_await m_owner->sampleValues(texts, m_jobs[job], m_propertyName, m_isCondition);
    m_isAsking = false;
    m_value->setText(values && !values->isEmpty() ? values->first() : QString());
    if (text != m_text || job != m_choice->currentIndex())
        m_pause->start();
}

} // namespace GuiLib
