/*
 * Edits a text with variables and keeps it in step with the view of variables next to it. Each
 * change of the text or the cursor runs check(), which finds the variable at the cursor, remembers
 * its span, marks it and shows it in the view. insertVariable() later uses that span to decide
 * between replacing and inserting.
 */
#include "designer/editors/variables_text_dialog.h"

#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::VariableManager, ZECore::XMLValues;

namespace GuiLib {

namespace {

// The end of the span is the place after its last character: {3, 9} selects the characters 3 to 8.
QTextCursor selectionOf(const QPlainTextEdit &text, std::pair<int, int> span)
{
    QTextCursor cursor(text.document());
    cursor.setPosition(span.first);
    cursor.setPosition(span.second, QTextCursor::KeepAnchor);
    return cursor;
}

} // namespace

VariablesTextDialog::VariablesTextDialog(const EditorRequest &request)
    : VariablesDialog(request, VariablesView::Use::InText, {space(215), space(168)}),
      m_isOneLine(request.editorId == XMLValues::EDITOR_SLTEXTWITHVAR), m_text(new QPlainTextEdit)
{
    m_text->setObjectName(u"text"_s);
    m_text->setPlainText(plainText(request));
    m_text->moveCursor(QTextCursor::End);
    m_text->setTabChangesFocus(true);
    if (m_isOneLine) {
        m_text->setFixedHeight(m_text->fontMetrics().height() * 3);
        // Without the filter the text field would take Return as a new line.
        m_text->installEventFilter(this);
    }
    content()->addWidget(headingLabel(tr("Text with variables"), m_text));
    content()->addWidget(m_text, m_isOneLine ? 0 : 1);
    finishLayout();
    connect(&variables(), &VariablesView::insertWanted, this, &VariablesTextDialog::insertVariable);
    connect(m_text, &QPlainTextEdit::textChanged, this, &VariablesTextDialog::check);
    connect(m_text, &QPlainTextEdit::cursorPositionChanged, this, &VariablesTextDialog::check);
    check();
    m_text->setFocus();
}

// In a single line, Return presses OK.
bool VariablesTextDialog::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == m_text && event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent *>(event)->key();
        if (key == Qt::Key_Return || key == Qt::Key_Enter) {
            buttons()->button(QDialogButtonBox::Ok)->click();
            // Return is used up even when OK is disabled and the click does nothing, so no line
            // end gets into the text.
            return true;
        }
    }
    return VariablesDialog::eventFilter(watched, event);
}

void VariablesTextDialog::check()
{
    const CheckedText checked = checkTextWithVariables(value(), m_text->textCursor().position());
    // Forgets the old span first; when no variable is at the cursor, insertVariable() must not
    // replace a stale range.
    m_variableSpan.reset();
    QList<QTextEdit::ExtraSelection> marks;
    if (!checked.atCursor.name.isEmpty()) {
        m_variableSpan = {checked.start, checked.end};
        variables().selectVariable(checked.atCursor);
        marks.append({selectionOf(*m_text, *m_variableSpan), {}});
        marks.last().format.setBackground(tone(Tone::Selection));
    }
    // An empty list removes the earlier mark. These selections are just painted and leave the
    // user's own cursor alone.
    m_text->setExtraSelections(marks);
    variables().setUpdating(m_variableSpan.has_value());
    showState(checked.errorText(translateWithContext("PropertyTagName", request().name)), checked.variables);
}

void VariablesTextDialog::insertVariable()
{
    QTextCursor cursor = m_variableSpan ? selectionOf(*m_text, *m_variableSpan) : m_text->textCursor();
    // The edit fires textChanged, and check() then changes the span and the view. By that time the
    // cursor and the new text have already been taken from them.
    cursor.insertText(VariableManager::formatVariable(variables().currentVariable()));
    m_text->setTextCursor(cursor);
    m_text->setFocus();
}

QString VariablesTextDialog::value() const
{
    QString text = enteredText(*m_text);
    if (!m_isOneLine)
        return text;
    // A copied line brings its end along.
    while (text.endsWith(u'\n'))
        text.chop(1);
    // One space for one line end keeps the other characters at their positions, so the cursor
    // position in the field still fits the text in check(). "a\nb\n" becomes "a b".
    return text.replace(u'\n', u' ');
}

} // namespace GuiLib
