/*
 * Builds heading labels and prepares text for display, as a tool tip or with places to wrap.
 */
#include "designer/widgets/labels.h"

#include <QLabel>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace GuiLib {

QLabel *headingLabel(const QString &text, QWidget *field)
{
    auto *label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    QFont font = label->font();
    font.setWeight(QFont::DemiBold);
    label->setFont(font);
    if (field) {
        label->setBuddy(field);
        field->setAccessibleName(text);
    }
    return label;
}

QString plainToolTip(const QString &text)
{
    constexpr int mostCharacters = 2048;
    if (text.isEmpty())
        return {};
    // The text is cut before it is escaped, so the cut can't split an entity such as "&lt;".
    return u"<p style='white-space:pre-wrap'>"_s + text.left(mostCharacters).toHtmlEscaped() + u"</p>"_s;
}

QString breakable(QString text)
{
    static const QRegularExpression sign(u"([-_./@])"_s);
    // Puts a zero-width space behind each sign: "a_b.txt" may then wrap after "a_" and after "b.".
    return text.replace(sign, u"\\1\u200b"_s);
}

} // namespace GuiLib
