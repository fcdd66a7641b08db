/*
 * Builds a page of editors for one variable and reads them back as pairs of name and value.
 * setVariable() drops the old page, lays out a new one from the variable's definition and only
 * then fills in the stored values. arguments() walks the same m_editors list, so the order of
 * creation is the order of output. For list variables a group of radio buttons decides which
 * editors are enabled, and disabled ones add nothing to the result.
 */
#include "designer/editors/arguments_widget.h"

#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpressionValidator>

using namespace Qt::StringLiterals;
using ZECore::Variable, ZECore::VariableDefinition, ZECore::VariableType;

namespace GuiLib {

namespace {

constexpr int editorsInRow = 2;
// An editor takes two columns: labels stand in columns 0 and 2, inputs in 1 and 3.
constexpr int gridColumns = 2 * editorsInRow;

// The values serve as button ids in m_listOptions and also as ranks: when a variable has arguments
// of several options, the lowest wins.
enum ListOption { ByIndex, WithSeparator, WithPrefixAndSuffix };

const QMap<QString, ListOption> listArguments{{u"Index"_s, ByIndex},
                                              {u"Separator"_s, WithSeparator},
                                              {u"Prefix"_s, WithPrefixAndSuffix},
                                              {u"Suffix"_s, WithPrefixAndSuffix}};

QString metadataArgumentHelp(const QString &name)
{
    if (name == "Dataset"_L1)
        return ArgumentsWidget::tr(
            "The name of the external dataset to be accessed, or empty/missing to indicate\nthe embedded dataset");
    if (name == "Model"_L1)
        return ArgumentsWidget::tr(
            "The data model used for querying the data set; when empty/missing the data model is\nderived from the dataset; "
            "allowed values are 'XML', 'JDF' and 'XMP'\nThis argument can be omitted except when forcing a JDF data model to be "
            "queried using\nregular XML semantics (i.e. using 'evalToString' rather than 'getString')");
    return ArgumentsWidget::tr(
        "The location path or expression for selecting a field (or calculating a value) using syntax\nappropriate for the data "
        "model:\n - XML: XPath expression (which includes XML location paths)\n - JDF: JDF location path (which is really the "
        "same as an XML location path)\n - XMP: XMP location path\nAll prefixes used in the location path or expression must "
        "occur in the default namespace\nmap for the data set; there is no way to specify explicit mappings");
}

QString argumentIn(const QWidget *input)
{
    // A box yields the data of the chosen item, which is the untranslated word, not the text on
    // display. Whatever is no box must be a QLineEdit, since the cast below is unchecked;
    // addEditor() makes only these two kinds.
    if (const auto *box = qobject_cast<const QComboBox *>(input))
        return box->currentData().toString();
    return enteredText(*static_cast<const QLineEdit *>(input));
}

void showArgument(QWidget *input, const QString &value)
{
    // findData() gives -1 for a value that is not among the choices, and max() turns that into
    // item 0, the blank one. A stored Case of "title" would show as blank, and arguments() then
    // leaves it out unless it is required.
    if (auto *box = qobject_cast<QComboBox *>(input))
        box->setCurrentIndex(std::max(0, box->findData(value)));
    else
        static_cast<QLineEdit *>(input)->setText(value);
}

} // namespace

ArgumentsWidget::ArgumentsWidget()
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addStretch();
    setFocusPolicy(Qt::NoFocus);
}

void ArgumentsWidget::setVariable(const Variable &variable)
{
    // The editors' change signals are relayed through this widget's changed(), so blocking it
    // silences them while values are filled in.
    const QSignalBlocker quiet(this);
    if (m_editorsPage) {
        // A key in one of its editors may have led here.
        m_editorsPage->setParent(nullptr);
        // Deletion waits for the event loop. The old button group and grid belong to the page and
        // go with it.
        m_editorsPage->deleteLater();
    }
    m_editors.clear();
    m_place = 0;
    m_editorsPage = new QWidget;
    m_listOptions = new QButtonGroup(m_editorsPage);
    m_grid = new QGridLayout(m_editorsPage);
    m_grid->setContentsMargins(0, 0, 0, 0);
    m_grid->setHorizontalSpacing(space(2));
    m_grid->setVerticalSpacing(space());
    for (int column = 1; column < gridColumns; column += 2)
        m_grid->setColumnStretch(column, 1);
    static_cast<QVBoxLayout *>(layout())->insertWidget(0, m_editorsPage);
    const std::optional<VariableDefinition> definition = variableDefinition(variable.name);
    if (!definition)
        return;
    m_required = definition->requiredArguments;
    addNamedArguments(*definition);
    if (definition->isList)
        addListOptions(variable);
    if (definition->type == VariableType::Date)
        addEditor(u"Format"_s, new QLabel(tr("Format")),
                  tr("Date format string; leave blank for standard ISO 8601 format: yyyy-MM-ddThh:mm:ss.zzzZ"));
    if (definition->type == VariableType::Rational)
        addEditor(u"Precision"_s, new QLabel(tr("Precision")),
                  tr("The number of digits after the decimal point (minimum 1, maximum 15); leave blank for rational format "
                     "(e.g. 3/8)"));
    if (definition->type == VariableType::Text)
        addTextManipulations();
    // Disabled editors are filled too, so the value of an option that is not chosen stays visible
    // and counts again once the user picks that option.
    for (const Editor &editor : std::as_const(m_editors))
        showArgument(editor.input, variableArgument(variable, editor.name).value_or(QString()));

    // New widgets join the tab order at its end; they belong where this widget stands.
    QWidget *previous = this;
    // This widget is the anchor of the first setTabOrder() call and takes tab focus just for that.
    // Afterwards it goes back to NoFocus, so that Tab does not stop on the container itself.
    setFocusPolicy(Qt::TabFocus);
    for (QWidget *child : m_editorsPage->findChildren<QWidget *>(Qt::FindDirectChildrenOnly)) {
        if (!(child->focusPolicy() & Qt::TabFocus))
            continue;
        setTabOrder(previous, child);
        previous = child;
    }
    setFocusPolicy(Qt::NoFocus);
}

void ArgumentsWidget::addNamedArguments(const VariableDefinition &definition)
{
    const bool isMetadata = groupOf(definition.name) == "Metadata"_L1;
    for (const QString &name : definition.requiredArguments + definition.arguments) {
        QWidget *input = addEditor(name, new QLabel(translateWithContext("VariableArgument", name)),
                                   isMetadata ? metadataArgumentHelp(name) : tr("Refer to the variable description above"));
        if (!isMetadata || name != "Path"_L1)
            continue;
        // addEditor() has already moved m_place on, hence the - 1. Adding the input again moves it
        // to a span over columns 1 and 2, and the button takes column 3. With two arguments before
        // it, Path has place 2 and m_place is now 3, which gives row 1. The layout counts on Path
        // beginning a row.
        const int row = (m_place - 1) / editorsInRow;
        m_grid->addWidget(input, row, 1, 1, gridColumns - 2);
        auto *build = new QPushButton(tr("Build location path"));
        build->setObjectName(u"buildLocationPath"_s);
        build->setToolTip(tr("Invoke build location path dialog"));
        pressOnReturn(*build);
        m_grid->addWidget(build, row, gridColumns - 1);
        connect(build, &QPushButton::clicked, this, &ArgumentsWidget::locationPathWanted);
    }
    endRow();
}

void ArgumentsWidget::addListOptions(const Variable &variable)
{
    const auto option = [this](ListOption id, const QString &text, const QString &toolTip) {
        auto *button = new QRadioButton(text);
        button->setToolTip(toolTip);
        m_listOptions->addButton(button, id);
        return button;
    };
    // The radio button stands where other editors have their label. Suffix has a plain label,
    // because it shares the option of Prefix.
    addEditor(u"Index"_s,
              option(ByIndex, tr("Index"), tr("Selects a single item from the list indicated by the specified one-based index")),
              tr("The one-based index of the desired list item"));
    addEditor(
        u"Separator"_s,
        option(WithSeparator, tr("Separator"),
               tr("Concatenates all list items on a single line with the specified separator (default separator is semicolon)")),
        tr("The character or string to be inserted between consecutive items"));
    addEditor(u"Prefix"_s,
              option(WithPrefixAndSuffix, tr("Prefix"),
                     tr("Produces a line for each list item with the specified prefix and suffix on each line (at least one of "
                        "both must be nonempty)")),
              tr("The string added at the beginning of each line"));
    addEditor(u"Suffix"_s, new QLabel(tr("Suffix")), tr("The string added at the end of each line"));

    // The map runs by name, not by rank, hence the comparison: for a variable with Prefix and
    // Separator, Prefix sets 2 first and Separator then lowers it to 1. With none of the four,
    // Index is chosen.
    std::optional<ListOption> chosen;
    for (const auto &[name, id] : listArguments.asKeyValueRange())
        if (variableArgument(variable, name) && (!chosen || id < *chosen))
            chosen = id;
    m_listOptions->button(chosen.value_or(ByIndex))->setChecked(true);
    enableListEditors();
    connect(m_listOptions, &QButtonGroup::idClicked, this, [this] {
        enableListEditors();
        emit changed();
    });
}

void ArgumentsWidget::enableListEditors()
{
    // checkedId() is a ListOption, since the buttons were added with those ids. Editors that are
    // not in listArguments, such as Format, are left alone.
    for (const Editor &editor : std::as_const(m_editors))
        if (listArguments.contains(editor.name))
            editor.input->setEnabled(listArguments[editor.name] == m_listOptions->checkedId());
}

void ArgumentsWidget::addTextManipulations()
{
    // The heading takes a full row, so m_place must be even here and then skips two places. After
    // three editors endRow() makes it 4, the heading goes to row 2, and Space begins row 3 at
    // place 6.
    endRow();
    QLabel *heading = headingLabel(tr("Text manipulations"));
    heading->setContentsMargins(0, space(), 0, 0);
    m_grid->addWidget(heading, m_place / editorsInRow, 0, 1, gridColumns);
    m_place += editorsInRow;
    addEditor(u"Space"_s, new QLabel(tr("Space")),
              tr("trim = leading and trailing white space removed\nnorm = trimmed and consecutive white space compressed to a "
                 "single space"),
              {QStringLiteral(QT_TR_NOOP("trim")), QStringLiteral(QT_TR_NOOP("norm"))});
    addEditor(u"Case"_s, new QLabel(tr("Case")),
              tr("The string converted to the specified case\n(first = first character is upper case;\nword = first character of "
                 "every word is upper case)"),
              {QStringLiteral(QT_TR_NOOP("upper")), QStringLiteral(QT_TR_NOOP("lower")), QStringLiteral(QT_TR_NOOP("first")),
               QStringLiteral(QT_TR_NOOP("word"))});
    addEditor(u"After"_s, new QLabel(tr("After")),
              tr("The substring after (and not including) the last occurrence of the search string"));
    addEditor(u"Before"_s, new QLabel(tr("Before")),
              tr("The substring before (and not including) the first occurrence of the search string"));
    auto *segment =
        static_cast<QLineEdit *>(addEditor(u"Segment"_s, new QLabel(tr("Segment")),
                                           tr("The substring between and including the characters indicated by the indices")));
    // One to three digits, a hyphen or comma, and again one to three digits: 2-10 and 2,10 fit,
    // 1000-2 does not.
    segment->setValidator(new QRegularExpressionValidator(QRegularExpression(uR"(\d{1,3}[-,]\d{1,3})"_s), segment));
    addEditor(u"Search"_s, new QLabel(tr("Search")), tr("The first substring that matches the regular expression"));
}

QWidget *ArgumentsWidget::addEditor(const QString &name, QWidget *label, const QString &toolTip, const QStringList &choices)
{
    QWidget *input = nullptr;
    if (choices.isEmpty()) {
        auto *line = new QLineEdit;
        connect(line, &QLineEdit::textChanged, this, &ArgumentsWidget::changed);
        input = line;
    } else {
        auto *box = new QComboBox;
        box->addItem(u"----"_s, QString());
        // The translated word is for display only; the word itself is kept as data and is what
        // arguments() returns.
        for (const QString &choice : choices)
            box->addItem(tr(choice.toLatin1().constData()), choice);
        connect(box, &QComboBox::currentIndexChanged, this, &ArgumentsWidget::changed);
        input = box;
    }
    input->setObjectName(name);
    input->setToolTip(toolTip);
    // Read as a property because the label may be a QLabel or a QRadioButton, and both have a
    // text.
    input->setAccessibleName(label->property("text").toString());
    if (auto *text = qobject_cast<QLabel *>(label)) {
        text->setBuddy(input);
        text->setToolTip(toolTip);
    }
    // Place 3, for example, is row 1 with the label in column 2 and the input in column 3.
    const int row = m_place / editorsInRow;
    const int column = 2 * (m_place % editorsInRow);
    m_grid->addWidget(label, row, column);
    m_grid->addWidget(input, row, column + 1);
    ++m_place;
    m_editors.append({name, input});
    return input;
}

void ArgumentsWidget::endRow()
{
    // Adds 1 to an odd place and 0 to an even one: 3 becomes 4, and 4 stays. Adding the remainder
    // rounds up only because a row holds two editors; another editorsInRow needs another formula.
    m_place += m_place % editorsInRow;
}

QList<ZECore::VariableArgumentPair> ArgumentsWidget::arguments() const
{
    QList<ZECore::VariableArgumentPair> pairs;
    for (const Editor &editor : m_editors) {
        const QString value = argumentIn(editor.input);
        // isEnabledTo() looks no further up than the page, so disabling this whole widget does not
        // empty the result. A required argument is passed on even when it is blank.
        if (editor.input->isEnabledTo(m_editorsPage) && (!value.isEmpty() || m_required.contains(editor.name)))
            pairs.append({editor.name, value});
    }
    return pairs;
}

} // namespace GuiLib
