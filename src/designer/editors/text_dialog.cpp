/*
 * A text box whose content is checked at each change and converted from and to the stored form.
 * textOf() turns the stored value into lines when the dialog opens, and valueOf() turns the lines
 * back when value() is called. The two have to mirror each other for each editor: a document with
 * an entry per line, a document with one script, a list with a separator, or plain text. errorIn()
 * feeds the dialog's error display.
 */
#include "designer/editors/text_dialog.h"

#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFontDatabase>
#include <QPlainTextEdit>
#include <QRegularExpression>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::XMLValueProcessor, ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

// The separator of a list that is stored as one text and shown with an entry per line. Empty for a plain text.
QString separatorOf(const QString &tag)
{
    // The first key may stand anywhere in the tag, the second only at its end, while the key below
    // has to be the whole tag.
    if (tag.contains(XMLKey::DROPDOWNITEMS) || tag.endsWith(XMLKey::EMAILADDRESSES))
        return u";"_s;
    return tag == XMLKey::HIERARCHYINFO ? u"/"_s : QString();
}

// Editors that write a document with an entry a line.
const QMap<QString, QString> &documentsOfLines()
{
    // Maps an editor to the type of document it reads and writes. The three pattern editors share
    // one type, so each can show what another has stored. The script editor is left out because
    // its text is a single entry, line ends included.
    static const QMap<QString, QString> types{{XMLValues::EDITOR_PASSWDEF, XMLValues::EDITOR_PASSWDEF},
                                              {XMLValues::EDITOR_STRINGLIST, XMLValues::EDITOR_STRINGLIST},
                                              {XMLValues::EDITOR_PATTERNS, XMLValues::EDITOR_PATTERNS},
                                              {XMLValues::EDITOR_FILEPATTERNS, XMLValues::EDITOR_PATTERNS},
                                              {XMLValues::EDITOR_FOLDERPATTERNS, XMLValues::EDITOR_PATTERNS},
                                              {XMLValues::EDITOR_REGEXP, XMLValues::EDITOR_REGEXP}};
    return types;
}

QString textOf(const EditorRequest &request)
{
    const XMLValueProcessor document(request.value);
    // A document of another type is shown as an empty box and not converted.
    if (const QString type = documentsOfLines().value(request.editorId); !type.isEmpty())
        return document.valueType() == type ? document.values().join(u'\n') : QString();
    if (request.editorId == XMLValues::EDITOR_SCRIPTEXP)
        return document.valueType() == XMLValues::EDITOR_SCRIPTEXP ? document.values().value(0) : QString();
    const QString separator = separatorOf(request.tag);
    const QString text = plainText(request);
    // With the separator "/", a stored "a//b" is shown as the two lines "a" and "b".
    return separator.isEmpty() ? text : text.split(separator, Qt::SkipEmptyParts).join(u'\n');
}

// The reverse of textOf(). Empty lines are dropped from lists: "a", an empty line and "b" become
// "a;b" with the separator ";".
QString valueOf(const EditorRequest &request, const QString &text)
{
    const QString documentType = documentsOfLines().value(request.editorId);
    const QStringList lines =
        documentType == XMLValues::EDITOR_PATTERNS ? ZECore::splitPatterns(text) : text.split(u'\n', Qt::SkipEmptyParts);
    // A cleared box is stored as an empty value, not as a document without entries.
    if (text.isEmpty())
        return {};
    if (request.editorId == XMLValues::EDITOR_SCRIPTEXP)
        return XMLValueProcessor::generateXMLValue(request.editorId, QStringList{text});
    // A text of nothing but line ends is not empty, yet leaves no lines, and so has to be caught
    // here as well.
    if (!documentType.isEmpty())
        return lines.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(documentType, lines);
    const QString separator = separatorOf(request.tag);
    return separator.isEmpty() ? text : lines.join(separator);
}

// Empty when the text is valid. A filter with a syntax error would let no file through.
QString errorIn(const QString &editor, const QString &text)
{
    const ZECore::FilePatternsValidator patterns;
    // Asking for the document type covers all three pattern editors at once.
    if (documentsOfLines().value(editor) == XMLValues::EDITOR_PATTERNS && !ZECore::isAcceptable(patterns, text))
        return ValidatedTextDialog::tr("Syntax error");
    if (editor != XMLValues::EDITOR_REGEXP)
        return {};
    // The line ends would belong to the expression, and no name has them.
    if (text.split(u'\n', Qt::SkipEmptyParts).size() > 1)
        return ValidatedTextDialog::tr("Syntax error");
    const QRegularExpression expression(text);
    return expression.isValid() ? QString() : ValidatedTextDialog::tr("Syntax error: %1").arg(expression.errorString());
}

} // namespace

ValidatedTextDialog::ValidatedTextDialog(const EditorRequest &request)
    : ValueDialog(request, {space(120), space(80)}), m_text(new QPlainTextEdit)
{
    m_text->setObjectName(u"text"_s);
    m_text->setAccessibleName(request.title);
    m_text->setPlainText(textOf(request));
    if (request.editorId == XMLValues::EDITOR_SCRIPTEXP || request.editorId == XMLValues::EDITOR_REGEXP)
        m_text->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    // Tab moves on to the next control, so no tab character can be typed into the text.
    m_text->setTabChangesFocus(true);
    content()->addWidget(m_text);
    // The lambda outlives the constructor, so it reads the dialog's own copy of the request
    // through this and not the parameter, which is only a reference.
    const auto check = [this] { setError(errorIn(this->request().editorId, enteredText(*m_text))); };
    connect(m_text, &QPlainTextEdit::textChanged, this, check);
    // The text was filled in before the signal was connected, so a stored value that is faulty
    // would otherwise show no error until the first change.
    check();
}

QString ValidatedTextDialog::value() const
{
    return valueOf(request(), enteredText(*m_text));
}

} // namespace GuiLib
