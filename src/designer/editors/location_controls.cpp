/*
 * Lets the user choose which metadata of a job to read, how the path into it is written, and the
 * type of the result. The rows of the list and m_externalDatasets run in step, while the embedded
 * dataset is kept apart and stands for row -1. A change of dataset goes through chooseDataset(),
 * which makes the radio buttons, the list and the offered syntaxes agree before it emits
 * sourceChanged(). The result type is chosen independently of these. The controls stay disabled
 * until setDatasets() brings at least one dataset.
 */
#include "designer/editors/location_controls.h"

#include "designer/widgets/choice_list.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QLabel>
#include <QRadioButton>

using namespace Qt::StringLiterals;
using ZECore::JobDataset;

namespace GuiLib {

namespace {

// In the order of LocationControls::Syntax.
const char *const syntaxNames[] = {QT_TRANSLATE_NOOP("GuiLib::LocationControls", "XMP location path"),
                                   QT_TRANSLATE_NOOP("GuiLib::LocationControls", "XML location path"),
                                   QT_TRANSLATE_NOOP("GuiLib::LocationControls", "JDF location path"),
                                   QT_TRANSLATE_NOOP("GuiLib::LocationControls", "XPath expression")};

// The first text is the button's object name, which dataType() returns and enableDataTypes()
// compares, so it must not be translated. The second is the label. The order decides the place in
// the grid.
const std::pair<const char *, const char *> resultTypes[] = {
    {"Text", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Text")},
    {"TextIndexed", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Text Indexed")},
    {"Boolean", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Boolean")},
    {"Integer", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Integer")},
    {"Rational", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Rational")},
    {"Date", QT_TRANSLATE_NOOP("GuiLib::LocationControls", "Date")},
};

// The usual syntax comes first.
QList<LocationControls::Syntax> syntaxesFor(const QString &model)
{
    if (model == "JDF"_L1)
        return {LocationControls::JdfPath, LocationControls::XmlPath, LocationControls::XPathExpression};
    if (model == "XML"_L1)
        return {LocationControls::XmlPath, LocationControls::XPathExpression};
    // Also covers the embedded dataset, whose model is empty. The result has at least one entry in
    // each case, which chooseDataset() relies on when it takes the first.
    return {LocationControls::XmpPath};
}

// The heading fills row 0 across two columns, so the choices start in row 1.
QGridLayout *choiceGrid(const QString &title)
{
    auto *grid = new QGridLayout;
    grid->setHorizontalSpacing(space(3));
    grid->setVerticalSpacing(space());
    grid->addWidget(headingLabel(title), 0, 0, 1, 2);
    return grid;
}

} // namespace

LocationControls::LocationControls(const LocationPath &initial)
    : m_embedded(new QRadioButton(tr("Embedded"))), m_external(new QRadioButton(tr("External"))), m_list(new ChoiceList),
      m_syntaxes(new QButtonGroup(this)), m_types(new QButtonGroup(this)), m_wantedDataset(initial.dataset)
{
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(space(8));
    row->addLayout(makeDatasetChoice(), 1);
    row->addLayout(makeSyntaxChoice());
    row->addLayout(makeTypeChoice(initial.dataType));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    // A disabled parent disables its buttons too, so dataType() is empty until there are datasets.
    setEnabled(false);
}

QLayout *LocationControls::makeDatasetChoice()
{
    auto *places = new QButtonGroup(this);
    places->addButton(m_embedded);
    places->addButton(m_external);
    m_embedded->setChecked(true);
    m_list->setObjectName(u"datasets"_s);
    m_list->setAccessibleName(m_external->text());
    // The height hint of the list is ignored, so a long list scrolls instead of making the whole
    // row of controls taller.
    m_list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    QGridLayout *grid = choiceGrid(tr("Metadata dataset"));
    grid->addWidget(m_embedded, 1, 0);
    grid->addWidget(m_external, 2, 0);
    grid->addWidget(m_list, 1, 1, 3, 1);
    grid->setRowStretch(3, 1);
    // clicked() does not fire on setChecked(), so chooseDataset() can set these buttons without
    // being called again.
    connect(m_embedded, &QRadioButton::clicked, this, [this] { chooseDataset(-1); });
    // After the embedded dataset the current row is -1 and the first usable row wins. If row 4 is
    // already chosen and row 1 is the first usable one, the maximum keeps row 4.
    connect(m_external, &QRadioButton::clicked, this,
            [this] { chooseDataset(std::max(m_list->currentRow(), firstUsableRow())); });
    connect(m_list, &QListWidget::itemSelectionChanged, this, [this] {
        if (const QListWidgetItem *chosen = m_list->selectedItems().value(0))
            chooseDataset(m_list->row(chosen));
    });
    return grid;
}

QLayout *LocationControls::makeSyntaxChoice()
{
    QGridLayout *grid = choiceGrid(tr("Location path syntax"));
    for (int syntax = XmpPath; syntax <= XPathExpression; ++syntax) {
        // The button id is the enum value, which lets syntax() convert the checked id straight
        // back.
        m_syntaxes->addButton(new QRadioButton(tr(syntaxNames[syntax])), syntax);
        grid->addWidget(m_syntaxes->button(syntax), syntax + 1, 0);
    }
    // One button has to be checked from the start: with none, checkedId() is -1, which is no index
    // into syntaxNames.
    m_syntaxes->button(XmpPath)->setChecked(true);
    connect(m_syntaxes, &QButtonGroup::idClicked, this, &LocationControls::sourceChanged);
    return grid;
}

QLayout *LocationControls::makeTypeChoice(const QString &checked)
{
    constexpr int rows = 3;
    QGridLayout *grid = choiceGrid(tr("Result data type"));
    int place = 0;
    for (const auto &[name, label] : resultTypes) {
        auto *button = new QRadioButton(tr(label));
        button->setObjectName(QLatin1String(name));
        m_types->addButton(button);
        // The first type is checked as a fallback, and a later match replaces it, as the group is
        // exclusive. An unknown or empty name thus leaves "Text", and dataType() can count on a
        // checked button.
        if (place == 0 || checked == button->objectName())
            button->setChecked(true);
        // Fills columns from top to bottom: "Rational" has place 4 and lands in row 4 % 3 + 1 = 2,
        // column 4 / 3 = 1.
        grid->addWidget(button, place % rows + 1, place / rows);
        ++place;
    }
    grid->setRowStretch(rows + 1, 1);
    connect(m_types, &QButtonGroup::buttonClicked, this, &LocationControls::dataTypeChanged);
    return grid;
}

void LocationControls::setDatasets(const QList<JobDataset> &datasets)
{
    m_embeddedDataset = {};
    m_externalDatasets.clear();
    int wanted = -1;
    {
        const QSignalBlocker quiet(m_list);
        m_list->clear();
    }
    for (const JobDataset &dataset : datasets) {
        if (dataset.model == "Embedded"_L1) {
            // Name and model are left empty, which marks the dataset as embedded. It gets no row
            // in the list.
            m_embeddedDataset = {.body = dataset.body, .error = dataset.error};
            continue;
        }
        const bool isOpaque = dataset.model.compare("Opaque"_L1, Qt::CaseInsensitive) == 0;
        auto *row = new QListWidgetItem(dataset.name, m_list);
        row->setToolTip(
            plainToolTip(tr("%1 data model").arg(dataset.model) + (isOpaque ? tr(" - no access possible") : QString())));
        // Without flags the row is shown but cannot be selected, and firstUsableRow() passes over
        // it. It is not matched against the wanted name either.
        if (isOpaque)
            row->setFlags(Qt::NoItemFlags);
        else if (dataset.name == m_wantedDataset)
            wanted = int(m_externalDatasets.size());
        // Opaque datasets are added as well, since dataset() uses the row number as the index
        // here.
        m_externalDatasets << dataset;
    }
    setEnabled(!datasets.isEmpty());
    m_external->setEnabled(firstUsableRow() >= 0);
    const bool hasEmbedded = !m_embeddedDataset.body.isEmpty();
    const QString stillWanted = m_wantedDataset;
    // The embedded dataset, row -1, is the fallback if the job has one; otherwise it is the first
    // usable row. If there is none either, -1 remains and dataset() has no body.
    chooseDataset(wanted < 0 && !hasEmbedded ? firstUsableRow() : wanted);
    // chooseDataset() has just overwritten the wanted name. Restoring it lets a choice survive a
    // job that lacks the dataset: it is found again when a later job has it.
    m_wantedDataset = stillWanted;
}

int LocationControls::firstUsableRow() const
{
    for (int row = 0; row < m_list->count(); ++row)
        if (m_list->item(row)->flags() != Qt::NoItemFlags)
            return row;
    return -1;
}

void LocationControls::chooseDataset(int row)
{
    {
        // The selection signal leads back to this method, so it is held while the row is set.
        const QSignalBlocker quiet(m_list);
        m_list->clearSelection();
        m_list->setCurrentRow(row, QItemSelectionModel::ClearAndSelect);
    }
    m_embedded->setChecked(row < 0);
    m_external->setChecked(row >= 0);
    // dataset() reads the radio button and the current row, so both must be set before this.
    m_wantedDataset = dataset().name;
    const QList<Syntax> offered = syntaxesFor(dataset().model);
    for (int each = XmpPath; each <= XPathExpression; ++each)
        m_syntaxes->button(each)->setEnabled(offered.contains(Syntax(each)));
    // An expression is kept where the new dataset allows it; a path changes to the usual syntax.
    // From XML to JDF, XPathExpression stays, but XmlPath becomes JdfPath. setChecked() does not
    // fire idClicked, so sourceChanged() goes out once, below.
    if (syntax() != XPathExpression || !offered.contains(XPathExpression))
        m_syntaxes->button(offered.first())->setChecked(true);
    emit sourceChanged();
}

JobDataset LocationControls::dataset() const
{
    return m_embedded->isChecked() ? m_embeddedDataset : m_externalDatasets.value(m_list->currentRow());
}

LocationControls::Syntax LocationControls::syntax() const
{
    return Syntax(m_syntaxes->checkedId());
}

void LocationControls::setSyntax(Syntax syntax)
{
    // A click, unlike setChecked(), also emits sourceChanged(). A disabled button ignores it, so a
    // syntax that the dataset does not offer is not set.
    m_syntaxes->button(syntax)->click();
}

QString LocationControls::syntaxName() const
{
    return tr(syntaxNames[syntax()]);
}

QString LocationControls::treeName() const
{
    // XPathExpression is 3, past the end of the list, and value() then returns an empty string.
    return QStringList{tr("XMP data tree"), tr("XML data tree"), tr("JDF data tree")}.value(syntax());
}

void LocationControls::enableDataTypes(const QStringList &types)
{
    for (QAbstractButton *button : m_types->buttons())
        button->setEnabled(types.contains(button->objectName()));
}

// A checked type that is disabled yields an empty string but stays checked, so it counts again
// once enableDataTypes() allows it.
QString LocationControls::dataType() const
{
    const QAbstractButton *checked = m_types->checkedButton();
    return checked->isEnabled() ? checked->objectName() : QString();
}

} // namespace GuiLib
