/*
 * Shows an XML dataset as read-only text, marks the selected node in it and steps through that
 * node's siblings. setDataset() starts loadText(), which makes the text in the background, either
 * indented or as given; showText() and showPosition() then draw the mark and the buttons. While a
 * load is running, selectNode() just stores the index, and the end of the load draws it. A node is
 * found by counting start tags, so the text must hold the elements in the order of the model's
 * document. Offsets in m_text become cursor positions in the editor, shifted by the part that is
 * cut off in front.
 */
#include "designer/editors/xpath_view.h"

#include "corekit/text/encode.h"
#include "designer/editors/dataset_model.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"

#include <QCheckBox>
#include <QFontDatabase>
#include <QHBoxLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QRegularExpression>
#include <QSyntaxHighlighter>
#include <QToolButton>

using namespace Qt::StringLiterals;
using ZECore::SNode;

namespace GuiLib {

namespace {

// Laying out megabytes of text would freeze the dialog for many seconds.
constexpr qsizetype mostShownCharacters = 40'000;

// Comments and CDATA sections may span lines; the state of a line is the number of the section that is open at its end.
const struct
{
    QLatin1StringView start;
    QLatin1StringView end;
} xmlSections[] = {{"<!--"_L1, "-->"_L1}, {"<![CDATA["_L1, "]]>"_L1}};
constexpr int commentSection = 0;
constexpr int cdataSection = 1;
constexpr int noSection = -1;

class XMLHighlighter : public QSyntaxHighlighter
{
public:
    explicit XMLHighlighter(QObject *parent) : QSyntaxHighlighter(parent) {}

protected:
    void highlightBlock(const QString &text) override
    {
        static const std::pair<QRegularExpression, Tone> rules[] = {
            {QRegularExpression(uR"(<[^<>]*>?)"_s), Tone::SearchHitEdge},
            {QRegularExpression(uR"(\s[\w:.-]+(?=\s*=\s*["']))"_s), Tone::WarningText},
            {QRegularExpression(uR"(=\s*("[^"]*"|'[^']*')|</?|/?>|<\?xml[^>]*\?>|&[#\w]+;)"_s), Tone::SelectionEdge},
        };
        // A later format replaces an earlier one, so the order of the rules matters: the first
        // colours a whole tag, the second repaints the attribute names in it, the third the
        // values, brackets and entities. What is left in the first colour is chiefly the element
        // name.
        for (const auto &[pattern, colour] : rules)
            for (const QRegularExpressionMatch &match : pattern.globalMatch(text))
                setFormat(int(match.capturedStart()), int(match.capturedLength()), tone(colour));
        // Must come last, since brackets and quotes inside a comment or CDATA section have just
        // been coloured as if they were markup.
        highlightSections(text);
    }

private:
    void highlightSections(const QString &text)
    {
        static const QRegularExpression opening(uR"(<!--|<!\[CDATA\[)"_s);
        int section = previousBlockState();
        qsizetype start = 0;
        while (start < text.size()) {
            if (section == noSection) {
                start = text.indexOf(opening, start);
                if (start < 0)
                    break;
                section =
                    QStringView(text).mid(start).startsWith(xmlSections[commentSection].start) ? commentSection : cdataSection;
            }
            // In a section carried over from the line before, the search begins at 0. Without an
            // end on this line the rest of the line belongs to the section, and the section stays
            // open.
            const qsizetype closing = text.indexOf(xmlSections[section].end, start);
            const qsizetype end = closing < 0 ? text.size() : closing + xmlSections[section].end.size();
            QTextCharFormat format;
            format.setFontItalic(section == commentSection);
            if (section == commentSection)
                format.setForeground(tone(Tone::Quiet));
            setFormat(int(start), int(end - start), format);
            if (closing >= 0)
                section = noSection;
            start = end;
        }
        // When this differs from the state the line had before, Qt highlights the next line again,
        // which carries an opened or closed comment down the text.
        setCurrentBlockState(section);
    }
};

// The place after the tag or declaration that begins at `start`. Quoted texts may hold any bracket.
qsizetype endOfMarkup(const QString &text, qsizetype start)
{
    const QStringView rest = QStringView(text).mid(start);
    const auto after = [&](QLatin1StringView end) {
        const qsizetype found = text.indexOf(end, start);
        return found < 0 ? text.size() : found + end.size();
    };
    if (rest.startsWith("<?"_L1))
        return after("?>"_L1);
    for (const auto &section : xmlSections)
        if (rest.startsWith(section.start))
            return after(section.end);
    const char16_t *letters = rest.utf16();
    char16_t quote = 0;
    // Begins behind the opening bracket. Within quotes just the same quote counts, so a value such
    // as "a>b" does not end the tag.
    for (qsizetype i = 1; i < rest.size(); ++i) {
        const char16_t letter = letters[i];
        if (quote) {
            if (letter == quote)
                quote = 0;
        } else if (letter == u'"' || letter == u'\'') {
            // Remembers which quote is open, so that an apostrophe between double quotes is plain
            // text.
            quote = letter;
        } else if (letter == u'>' || letter == u'[') {
            // Stopping at "[" as well ends a DOCTYPE in front of its internal subset. The
            // declarations in there are then met one by one by startTagAt(), which passes over
            // them because of their "!".
            return start + i + 1;
        }
    }
    return text.size();
}

// A stretch of the text. Length 0 means that there is nothing to mark.
struct TextSpan
{
    qsizetype start = 0;
    qsizetype length = 0;
};

// The start tag with this number in the order of the document, counted from 0.
TextSpan startTagAt(const QString &text, int number)
{
    for (qsizetype start = text.indexOf(u'<'); start >= 0 && start + 1 < text.size();) {
        const QChar next = text[start + 1];
        // An end tag holds no quotes and no "<", so it needs no closer look.
        const qsizetype end = next == u'/' ? start + 1 : endOfMarkup(text, start);
        // The number is lowered for start tags alone, as the tests before it fail for everything
        // else. With number 1, the root lowers it to 0 and the next start tag is the answer.
        if (next != u'/' && next != u'!' && next != u'?' && number-- == 0)
            return {start, end - start};
        start = text.indexOf(u'<', end);
    }
    return {};
}

// Line numbers cannot tell elements of one line apart, so the node is found by counting start tags.
TextSpan spanOf(const QString &text, const SNode &node)
{
    static const QRegularExpression attributeForm(uR"(([^\s=]+)\s*=\s*("[^"]*"|'[^']*'))"_s);
    const SNode element = node.isAttribute() ? node.parentNode() : node;
    // The elements that start before this one are those already closed (preceding) and those still
    // open (ancestor). For the second child of a root, with an empty first child, that is 1 + 1 =
    // 2, and the root itself gets 0.
    const TextSpan tag = startTagAt(text, element.evalToString(u"count(preceding::*) + count(ancestor::*)"_s).toInt());
    // Each match takes a quoted value whole, so something like x='1' inside another attribute's
    // value is not mistaken for an attribute. If the name is not found, the whole tag is marked.
    if (node.isAttribute())
        for (const QRegularExpressionMatch &match : attributeForm.globalMatch(text.mid(tag.start, tag.length)))
            if (match.captured(1) == node.getQualifiedName())
                return {tag.start + match.capturedStart(), match.capturedLength()};
    return tag;
}

// Takes the bytes without using them, so that it has the same signature as givenText() and
// loadText() can choose between the two.
QString indentedText(const SDocument &document, const QByteArray &)
{
    return QString::fromUtf8(document.getFormattedDoc());
}

QString givenText(const SDocument &, const QByteArray &bytes)
{
    // The editor counts a line break as one character. With two characters per break, each line
    // above the mark would shift it by one.
    return Helmfern::Encode::decode(bytes).replace("\r\n"_L1, "\n"_L1);
}

} // namespace

XPathView::XPathView()
    : m_position(new QLabel), m_autoIndent(makeOption(tr("Auto-indent"), u"Editors/BuildLocationPath_AutoIndent"_s)),
      m_colorCode(makeOption(tr("Color-code"), u"Editors/BuildLocationPath_ColorCode"_s)), m_edit(new QPlainTextEdit),
      m_highlighter(new XMLHighlighter(this))
{
    // The targets are functions because the row is worked out at the click, from the node and
    // siblings of that moment.
    m_backButtons = {makeStepButton(u"first"_s, u"<<"_s, tr("First"), [this] { return m_siblings.first; }),
                     makeStepButton(u"previous"_s, u"<"_s, tr("Previous"), [this] { return m_current.row() - 1; })};
    m_forwardButtons = {makeStepButton(u"next"_s, u">"_s, tr("Next"), [this] { return m_current.row() + 1; }),
                        makeStepButton(u"last"_s, u">>"_s, tr("Last"), [this] { return m_siblings.last; })};
    m_position->setObjectName(u"position"_s);
    m_position->setAlignment(Qt::AlignCenter);
    m_position->setMinimumWidth(space(16));
    m_edit->setObjectName(u"xmlText"_s);
    m_edit->setAccessibleName(tr("XML text"));
    m_edit->setReadOnly(true);
    m_edit->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    m_edit->setTabStopDistance(4 * m_edit->fontMetrics().horizontalAdvance(u'x'));
    auto *bar = new QHBoxLayout;
    for (QToolButton *button : m_backButtons + m_forwardButtons)
        bar->addWidget(button);
    // Index 2, which is between the buttons that go back and those that go forward.
    bar->insertWidget(int(m_backButtons.size()), m_position);
    bar->addStretch();
    bar->addWidget(m_autoIndent);
    bar->addWidget(m_colorCode);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(space());
    // The widgets were made without a parent. Adding the bar to this widget's layout makes them
    // its children, which also settles who deletes them.
    column->addLayout(bar);
    column->addWidget(m_edit);

    // Taking the document away from the highlighter removes the colours, giving it back brings
    // them again. The text itself stays as it is.
    const auto applyColours = [this] { m_highlighter->setDocument(m_colorCode->isChecked() ? m_edit->document() : nullptr); };
    applyColours();
    connect(m_colorCode, &QCheckBox::toggled, this, applyColours);
    // Toggling makes the text anew from the same bytes. m_current is kept, so the same node is
    // marked in the new layout.
    connect(m_autoIndent, &QCheckBox::toggled, this, &XPathView::loadText);
    showPosition();
}

QToolButton *XPathView::makeStepButton(const QString &name, const QString &text, const QString &toolTip,
                                       std::function<int()> target)
{
    auto *button = new QToolButton;
    button->setObjectName(name);
    button->setText(text);
    button->setToolTip(toolTip);
    button->setMinimumWidth(space(8));
    connect(button, &QToolButton::clicked, this, [this, target] {
        // selectNode() emits nothing, so a caller that selects a node from outside does not get it
        // back as a choice of the user. The signal is sent here alone, after m_current has
        // changed.
        selectNode(m_current.siblingAtRow(target()));
        emit nodeChosen(m_current);
    });
    return button;
}

QCheckBox *XPathView::makeOption(const QString &text, const QString &settingsKey)
{
    auto *option = new QCheckBox(text);
    // Set before the connection is made, so that reading the setting does not write it straight
    // back. An option without a stored value starts switched on.
    option->setChecked(readDesignerSetting(settingsKey, true).toBool());
    connect(option, &QCheckBox::toggled, option, [settingsKey](bool isOn) { writeDesignerSetting(settingsKey, isOn); });
    return option;
}

void XPathView::setDataset(const DatasetModel *model, const QByteArray &bytes)
{
    m_model = model;
    m_bytes = bytes;
    // The old index belongs to the old model and must not be used with the new one.
    m_current = {};
    loadText();
}

// The text of a large dataset is made beside the window's thread. Until it is there, nothing can be marked.
QFuture<void> XPathView::loadText()
{
    // Also counts when the model is null, so a load still under way for the dataset before is
    // dropped. If load 1 is waiting and load 2 begins, load 1 resumes with 1 against 2 and leaves
    // without touching anything.
    const int turn = ++m_turn;
    m_text.clear();
    m_isLoading = m_model != nullptr;
    if (m_isLoading) {
        const auto makeText = m_autoIndent->isChecked() ? indentedText : givenText;
        // Fetched before the wait, so that the background work gets the document and the bytes as
        // arguments and does not reach for m_model.
        const SDocument document = m_model->node({}).getOwnerDocument();
        const auto text = co_await inBackground(makeText, document, m_bytes);
        if (turn != m_turn)
            co_return;
        // Work that gives no result leaves an empty text, and loading still counts as finished.
        m_text = text.value_or(QString());
        m_isLoading = false;
    }
    showText();
    showPosition();
}

void XPathView::selectNode(const QModelIndex &index)
{
    if (index == m_current)
        return;
    m_current = index;
    // m_text is empty during a load, so no mark could be found. loadText() draws the stored index
    // when it is done.
    if (m_isLoading)
        return;
    showText();
    showPosition();
}

void XPathView::showText()
{
    const TextSpan mark = m_current.isValid() ? spanOf(m_text, m_model->node(m_current)) : TextSpan();
    // Puts the start of the mark in the middle of the shown part. In a text of 100,000 characters
    // with a mark at 50,000, the part runs from 30,000 to 70,000. Close to the beginning it starts
    // at 0.
    const qsizetype first =
        m_text.size() <= mostShownCharacters ? 0 : std::max<qsizetype>(0, mark.start - mostShownCharacters / 2);
    const QString before = first > 0 ? u"\u2026"_s : QString();
    const QString after = first + mostShownCharacters < m_text.size() ? u"\u2026"_s : QString();
    const QString shown = before + m_text.mid(first, mostShownCharacters) + after;
    // Setting the text lays it out and highlights it again, so this is skipped while a step stays
    // within the same part.
    if (shown != m_edit->toPlainText())
        m_edit->setPlainText(shown);

    QTextEdit::ExtraSelection selection{QTextCursor(m_edit->document()), {}};
    // In the example above: 50,000 - 30,000 + 1 = 20,001, where the 1 is the ellipsis in front.
    const qsizetype start = mark.start - first + before.size();
    selection.cursor.setPosition(int(start));
    // The editor gets the cursor before it is stretched over the mark, so centerCursor() scrolls
    // to the start of the mark and the editor has no selection of its own.
    m_edit->setTextCursor(selection.cursor);
    // A tag may run on beyond the shown part, and a position behind the end of the document would
    // be refused.
    selection.cursor.setPosition(int(std::min(start + mark.length, shown.size())), QTextCursor::KeepAnchor);
    selection.format.setBackground(tone(Tone::Selection));
    m_edit->setExtraSelections({selection});
    m_edit->centerCursor();
}

void XPathView::showPosition()
{
    // For an invalid index the empty range 0 to -1 stays. Its row is -1, which is neither above 0
    // nor below -1, so all buttons are disabled.
    m_siblings = {};
    if (m_current.isValid()) {
        const int attributes = int(m_model->node(m_current.parent()).attributes().size());
        const int rows = m_model->rowCount(m_current.parent());
        // Attributes take the first rows below a parent, elements the rest. With 2 attributes and
        // 3 elements, row 3 lies in the range 2 to 4 and is shown as 2/3.
        m_siblings = m_current.row() < attributes ? Siblings{0, attributes - 1} : Siblings{attributes, rows - 1};
    }
    const int row = m_current.row();
    const QString position = u"%1/%2"_s.arg(row - m_siblings.first + 1).arg(m_siblings.last - m_siblings.first + 1);
    m_position->setText(m_current.isValid() ? position : QString());
    for (QToolButton *button : std::as_const(m_backButtons))
        setButtonEnabled(*button, row > m_siblings.first, *m_edit);
    for (QToolButton *button : std::as_const(m_forwardButtons))
        setButtonEnabled(*button, row < m_siblings.last, *m_edit);
}

} // namespace GuiLib
