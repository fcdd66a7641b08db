#include "designer/wizard/start_pages.h"

#include "designer/widgets/await.h"
#include "designer/widgets/background.h"
#include "designer/widgets/choice_list.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "env/xml_key.h"

#include <QCoreApplication>
#include <QDir>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::EnvManager, ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr int sampleDescriptionRole = Qt::UserRole + 1;

struct Sample
{
    QString path;
    QString name;
    QString description;
};

QFileInfoList samplePackages()
{
    const QDir folder(QCoreApplication::applicationDirPath() + u"/samples/flows"_s);
    return folder.entryInfoList({u"*.sflow"_s}, QDir::Files, QDir::Name);
}

QList<Sample> readSamples()
{
    QList<Sample> samples;
    for (const QFileInfo &package : samplePackages())
        if (const auto flow = flowInPackage(package.filePath()))
            samples.append({.path = package.absoluteFilePath(),
                            .name = flow->getFlowName(),
                            .description = flow->getHeader().getFieldAsString(XMLKey::DESCRIPTION)});
    return samples;
}

} // namespace

StartPage::StartPage(bool hasSamples)
    : WizardPage(tr("Welcome to the flow wizard!"), tr("Please select the type of flow you want to create from the list below:")),
      m_starts(new GuiLib::ChoiceList)
{
    const auto offer = [this](FlowStart start, const QString &icon, const QString &text, const QString &explanation) {
        auto *item = new QListWidgetItem(GuiLib::icon(icon), text + u'\n' + explanation, m_starts);
        item->setData(Qt::UserRole, int(start));
        item->setSizeHint({0, 2 * m_starts->fontMetrics().lineSpacing() + space(4)});
        return item;
    };
    const EnvManager *edition = EnvManager::instance();
    if (edition && QFileInfo::exists(edition->getFlowWizardAppPath()))
        offer(FlowStart::OwnProgram, u"open-outside"_s, EnvManager::displayName(), tr("Opens a program of its own."));
    offer(FlowStart::Blank, u"flow-new"_s, tr("Blank flow"), tr("An empty canvas, on which you draw the flow yourself."));
    offer(FlowStart::ReceiveAndSort, u"mail"_s, tr("Receive and sort files"),
          tr("Asks for FTP servers and mail accounts, and puts what arrives into folders."));
    QListWidgetItem *samples =
        offer(FlowStart::Samples, u"import"_s, tr("Import sample flows"), tr("Finished flows to look at, to run and to change."));
    if (!hasSamples)
        samples->setFlags(Qt::NoItemFlags);
    m_starts->setCurrentRow(0);
    m_starts->setObjectName(u"starts"_s);
    m_starts->setAccessibleName(tr("Type of flow"));
    setFocusProxy(m_starts);
    connect(m_starts, &QListWidget::currentRowChanged, this, &StartPage::changed);
    connect(m_starts, &QListWidget::itemDoubleClicked, this, &StartPage::chosen);
    content()->addWidget(m_starts);
}

FlowStart StartPage::start() const
{
    return FlowStart(m_starts->currentItem()->data(Qt::UserRole).toInt());
}

NamePage::NamePage()
    : WizardPage(
          tr("Identify your flow"),
          tr("Your flow will be displayed in the flow list with all other flows on this computer. Use a descriptive name to "
             "make it easy to identify your flow. Type an optional description for the flow to explain exactly what it "
             "does.")),
      m_name(new QLineEdit), m_description(new QPlainTextEdit)
{
    m_name->setObjectName(u"flowName"_s);
    m_description->setObjectName(u"flowDescription"_s);
    m_description->setTabChangesFocus(true);
    m_description->setMaximumHeight(space(24));
    auto *form = new QFormLayout;
    form->addRow(tr("Flow name"), m_name);
    form->addRow(tr("Flow description"), m_description);
    content()->addLayout(form);
    content()->addStretch(1);
    setFocusProxy(m_name);
}

void NamePage::initializePage()
{
    WizardPage::initializePage();
    m_name->selectAll();
}

QString NamePage::summaryText() const
{
    return tr("- Flow name: \"%1\"\n- Flow description: \"%2\"\n").arg(m_name->text(), m_description->toPlainText());
}

void NamePage::applyToFlow(FlowDraft &draft) const
{
    draft.builder.flow()->setFlowName(m_name->text().trimmed());
    draft.builder.flow()->getHeader().createField(XMLKey::DESCRIPTION).setValue(m_description->toPlainText());
}

SamplesPage::SamplesPage()
    : WizardPage(tr("Import sample flow"), tr("Select flows for import.")), m_samples(new QListWidget),
      m_description(new QPlainTextEdit)
{
    m_samples->setObjectName(u"samples"_s);
    m_description->setReadOnly(true);
    m_description->setMaximumHeight(space(20));
    connect(m_samples, &QListWidget::currentItemChanged, this, [this](const QListWidgetItem *item) {
        m_description->setPlainText(item ? item->data(sampleDescriptionRole).toString() : QString());
    });
    auto *all = new QPushButton(tr("Select all flows"));
    auto *none = new QPushButton(tr("Clear selection"));
    connect(all, &QPushButton::clicked, this, [this] { tickAll(true); });
    connect(none, &QPushButton::clicked, this, [this] { tickAll(false); });
    auto *buttons = new QHBoxLayout;
    for (QPushButton *button : {all, none}) {
        button->setAutoDefault(false);
        buttons->addWidget(button);
    }
    buttons->addStretch();
    content()->addWidget(GuiLib::headingLabel(tr("Available flows"), m_samples));
    content()->addWidget(m_samples, 1);
    content()->addLayout(buttons);
    content()->addWidget(GuiLib::headingLabel(tr("Flow description"), m_description));
    content()->addWidget(m_description);
    setFocusProxy(m_samples);
    listSamples();
}

QFuture<void> SamplesPage::listSamples()
{
    const auto samples = co_await GuiLib::inBackground(readSamples);
    for (const Sample &sample : samples.value_or(QList<Sample>())) {
        auto *item = new QListWidgetItem(sample.name, m_samples);
        item->setData(Qt::UserRole, sample.path);
        item->setData(sampleDescriptionRole, sample.description);
        item->setCheckState(Qt::Checked);
    }
    m_samples->setCurrentRow(0);
    m_isListed = true;
    emit changed();
}

QString SamplesPage::error() const
{
    return m_isListed ? QString() : tr("The sample flows are being read.");
}

bool SamplesPage::isEmpty()
{
    return samplePackages().isEmpty();
}

void SamplesPage::tickAll(bool tick)
{
    for (int i = 0; i < m_samples->count(); ++i)
        m_samples->item(i)->setCheckState(tick ? Qt::Checked : Qt::Unchecked);
}

QStringList SamplesPage::files() const
{
    QStringList paths;
    for (int i = 0; i < m_samples->count(); ++i)
        if (m_samples->item(i)->checkState() == Qt::Checked)
            paths << m_samples->item(i)->data(Qt::UserRole).toString();
    return paths;
}

SummaryPage::SummaryPage()
    : WizardPage(
          tr("Success!"),
          tr("The flow wizard now has enough information to create your flow. Review your settings one last time and click "
             "Finish to create your flow.")),
      m_summary(new QPlainTextEdit)
{
    m_summary->setReadOnly(true);
    m_summary->setTabStopDistance(space(4));
    m_summary->setObjectName(u"summary"_s);
    content()->addWidget(GuiLib::headingLabel(tr("Flow summary"), m_summary));
    content()->addWidget(m_summary);
}

void SummaryPage::showSummary(const QString &text)
{
    m_summary->setPlainText(text);
}

} // namespace Pictora
