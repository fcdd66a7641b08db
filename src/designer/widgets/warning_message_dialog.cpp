/*
 * Shows a warning with a line of text, and below it a details field that a button folds in and
 * out. showDetails() sets the field's visibility and the button's texts together, so the two
 * cannot disagree. The layout then fits the window to what is visible.
 */
#include "designer/widgets/warning_message_dialog.h"

#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QGridLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStyle>

using namespace Qt::StringLiterals;

namespace GuiLib {

WarningMessageDialog::WarningMessageDialog(const QString &details, QWidget *parent)
    : QDialog(parent), m_toggle(new QPushButton), m_details(new QPlainTextEdit(details))
{
    setObjectName(u"importProblems"_s);
    // The dialog must be created with new, as closing it deletes it.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(ZECore::EnvManager::displayServerName());
    setWhatsThis(tr("Problems found during flow(s) import. Press \"Show\" for details."));
    auto *picture = new QLabel;
    picture->setPixmap(style()->standardIcon(QStyle::SP_MessageBoxWarning).pixmap(QSize(space(8), space(8)), devicePixelRatio()));
    auto *closeButton = new QPushButton(tr("Close"));
    closeButton->setWhatsThis(tr("Close dialog."));
    closeButton->setDefault(true);
    m_toggle->setObjectName(u"toggle"_s);
    m_details->setReadOnly(true);
    // 600 by 280 pixels, which the window gains when the details unfold.
    m_details->setMinimumSize(space(150), space(70));

    auto *buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(m_toggle);
    buttons->addWidget(closeButton);
    auto *layout = new QGridLayout(this);
    layout->setSpacing(space(3));
    // Ties the window to the size its content asks for: it grows and shrinks with the details, and
    // the user cannot resize it.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->setColumnStretch(1, 1);
    layout->addWidget(picture, 0, 0);
    // Reads back the text set above, so setWhatsThis() has to come first.
    layout->addWidget(new QLabel(whatsThis()), 0, 1);
    layout->addLayout(buttons, 1, 1);
    layout->addWidget(m_details, 2, 0, 1, 2);

    connect(closeButton, &QPushButton::clicked, this, &QDialog::close);
    // isHidden() tells the field's own state, whatever that of the window around it.
    connect(m_toggle, &QPushButton::clicked, this, [this] { showDetails(m_details->isHidden()); });
    // Also gives the button its first text, as it was created without one.
    showDetails(false);
}

void WarningMessageDialog::showDetails(bool shown)
{
    m_details->setVisible(shown);
    m_toggle->setText(shown ? tr("Hide <<") : tr("Show >>"));
    m_toggle->setWhatsThis(shown ? tr("Hide information.") : tr("More information."));
}

} // namespace GuiLib
