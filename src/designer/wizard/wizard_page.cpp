#include "designer/wizard/wizard_page.h"

#include "designer/widgets/tones.h"

#include <QLabel>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace Pictora {

WizardPage::WizardPage(const QString &heading, const QString &explanation) : m_content(new QVBoxLayout)
{
    auto *title = new QLabel(heading);
    QFont font = title->font();
    font.setWeight(QFont::DemiBold);
    constexpr double titleScale = 1.35;
    font.setPointSizeF(font.pointSizeF() * titleScale);
    title->setFont(font);
    auto *text = new QLabel(explanation);
    text->setTextFormat(Qt::PlainText);
    text->setWordWrap(true);
    text->setForegroundRole(QPalette::PlaceholderText);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(GuiLib::space(2));
    layout->addWidget(title);
    layout->addWidget(text);
    layout->addSpacing(GuiLib::space(2));
    layout->addLayout(m_content, 1);
}

QString fieldHelp(const QString &title, const QString &text)
{
    return u"<b>%1</b><br>%2"_s.arg(title.toHtmlEscaped(), text.toHtmlEscaped());
}

} // namespace Pictora
