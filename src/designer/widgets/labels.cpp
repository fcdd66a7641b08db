#include "designer/widgets/labels.h"

#include "designer/widgets/tones.h"

#include <QDateTime>
#include <QLabel>
#include <QLocale>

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
    return u"<p style='white-space:pre-wrap'>"_s + text.left(mostCharacters).toHtmlEscaped() + u"</p>"_s;
}

static int widthForText(const QWidget &widget, const QString &text)
{
    return widget.fontMetrics().horizontalAdvance(text) + space(5);
}

int widthForSizes(const QWidget &widget)
{
    constexpr qint64 longSize = 999 * 1024;
    return widthForText(widget, QLocale().formattedDataSize(longSize));
}

int widthForPrefixes(const QWidget &widget)
{
    return widthForText(widget, u"000MMMM"_s);
}

int widthForTimes(const QWidget &widget)
{
    const QDateTime longTime = QDate(2026, 12, 31).endOfDay(); // Day, month and hour have two digits in every language.
    return widthForText(widget, QLocale().toString(longTime, QLocale::ShortFormat));
}

} // namespace GuiLib
