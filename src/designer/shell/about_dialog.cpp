#include "designer/shell/about_dialog.h"

#include "designer/shell/help_targets.h"
#include "designer/shell/product.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QClipboard>
#include <QDialogButtonBox>
#include <QGuiApplication>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::EnvManager;
namespace product = Pictora::product;

namespace AboutLayer {

namespace {

constexpr QSize copyrightsSize(550, 450);
constexpr int leastPagesWidth = 420;

// The text can still be selected and copied. The caller must put the field into a layout, which
// gives it its parent.
QPlainTextEdit *readOnlyText(const QString &text)
{
    auto *field = new QPlainTextEdit(text);
    field->setReadOnly(true);
    return field;
}

// An edition's texts may be HTML with links.
QLabel *aboutLabel(const QString &text, QFont::Weight weight = QFont::Normal)
{
    auto *label = new QLabel(text);
    QFont font = label->font();
    font.setWeight(weight);
    label->setFont(font);
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignTop);
    // A hidden label takes no room in its layout, so an edition without contact texts leaves no
    // gap.
    if (text.isEmpty())
        label->hide();
    // Lets a link be reached with the keyboard too, and the text be selected. Texts without links
    // keep the label's default behavior.
    if (text.contains("href"_L1))
        label->setTextInteractionFlags(Qt::TextBrowserInteraction);
    // The label doesn't open links itself, so it emits this signal. The window is asked for at the
    // click, as the label has none yet when it is made here.
    QObject::connect(label, &QLabel::linkActivated, label, [label](const QString &target) {
        Pictora::help::open(label->window()->windowTitle(), QUrl::fromUserInput(target));
    });
    return label;
}

// Accepting closes the dialog, and both dialogs here are deleted on closing. The box is only
// returned, so the caller still has to add it to a layout.
QDialogButtonBox *okButtonOf(QDialog &dialog)
{
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok, &dialog);
    buttons->button(QDialogButtonBox::Ok)->setDefault(true);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    return buttons;
}

QVBoxLayout *pageLayout(QWidget *page)
{
    auto *layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, space(4), 0, 0);
    layout->setSpacing(space(3));
    return layout;
}

} // namespace

TobAboutDialog::TobAboutDialog(QWidget *parent, int startPage) : QDialog(parent)
{
    setWindowTitle(tr("About %1").arg(product::shortTitle()));
    setObjectName(u"about"_s);
    // The dialog must therefore be created with new, and a pointer to it is invalid once it has
    // been closed.
    setAttribute(Qt::WA_DeleteOnClose);
    auto *picture = new QLabel;
    picture->setPixmap(product::aboutPicture(devicePixelRatio()));
    auto *pages = new QTabWidget;
    pages->setMinimumWidth(leastPagesWidth);
    pages->addTab(makeAboutPage(), tr("About"));
    pages->addTab(makeSupportPage(), tr("Support info"));
    // SupportInfo is 2 although the second tab has index 1, so the value can't serve as an index.
    // The last tab is taken instead: count() - 1 = 1. A tab added behind it would break this.
    if (startPage == SupportInfo)
        pages->setCurrentIndex(pages->count() - 1);
    QDialogButtonBox *buttons = okButtonOf(*this);

    auto *right = new QVBoxLayout;
    right->setSpacing(space(3));
    right->addWidget(pages, 1);
    right->addWidget(buttons);
    auto *layout = new QHBoxLayout(this);
    layout->setSpacing(space(5));
    // Ties the dialog to the size its content asks for, so users can't resize it.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(picture, 0, Qt::AlignTop);
    layout->addLayout(right, 1);
    buttons->button(QDialogButtonBox::Ok)->setFocus();
}

QWidget *TobAboutDialog::makeAboutPage()
{
    const EnvManager &edition = EnvManager::current();
    auto *contacts = new QHBoxLayout;
    contacts->addWidget(aboutLabel(edition.getCustomContactInfoTextLeft()), 1);
    contacts->addWidget(aboutLabel(edition.getCustomContactInfoTextRight()), 1);
    auto *copyrights = new QPushButton(tr("View Copyrights"));
    copyrights->setObjectName(u"viewCopyrights"_s);
    // Otherwise this button would become the default while it has the focus, and Enter would press
    // it instead of OK.
    copyrights->setAutoDefault(false);
    connect(copyrights, &QPushButton::clicked, this, &TobAboutDialog::showCopyrights);

    auto *page = new QWidget;
    QVBoxLayout *layout = pageLayout(page);
    layout->addWidget(aboutLabel(product::title(), QFont::Bold));
    layout->addWidget(aboutLabel(product::linkText()));
    // The address goes into an HTML attribute, so it is escaped; a quote in it would end the
    // attribute early. Without a shop address the line is left out.
    if (const QString shop = edition.getCustomBuyNowURL(); !shop.isEmpty())
        layout->addWidget(aboutLabel(u"<a href=\"%1\">%2</a>"_s.arg(shop.toHtmlEscaped(), tr("Buy now"))));
    layout->addLayout(contacts);
    layout->addStretch();
    layout->addWidget(aboutLabel(product::shortCopyright(), QFont::DemiBold));
    layout->addWidget(copyrights, 0, Qt::AlignLeft);
    return page;
}

QWidget *TobAboutDialog::makeSupportPage()
{
    QPlainTextEdit *info = readOnlyText(product::supportInfo());
    auto *copy = new QPushButton(tr("Copy to Clipboard"));
    copy->setAutoDefault(false);
    // The field is the context of the connection, so the lambda can't run after the field has been
    // deleted.
    connect(copy, &QPushButton::clicked, info, [info] { QGuiApplication::clipboard()->setText(info->toPlainText()); });

    auto *page = new QWidget;
    QVBoxLayout *layout = pageLayout(page);
    layout->addWidget(aboutLabel(tr("Mention this information when contacting %1 support").arg(EnvManager::displayCompany())));
    // The dialog takes its size from its content. Ignoring the field's own height keeps the text
    // from deciding it, and the minimum below keeps the field from collapsing.
    info->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    info->setMinimumHeight(space(30));
    layout->addWidget(info, 1);
    layout->addWidget(copy, 0, Qt::AlignLeft);
    return page;
}

// open() returns at once and blocks only the parent window, so the dialog lives on the heap and
// deletes itself when closed. Each click builds a new one.
void TobAboutDialog::showCopyrights()
{
    auto *dialog = new QDialog(this);
    dialog->setObjectName(u"copyrights"_s);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowTitle(tr("Copyrights"));
    dialog->setFixedSize(copyrightsSize);
    auto *layout = new QVBoxLayout(dialog);
    layout->setSpacing(space(3));
    layout->addWidget(aboutLabel(product::shortCopyright(), QFont::DemiBold));
    layout->addWidget(readOnlyText(product::longCopyright()), 1);
    layout->addWidget(okButtonOf(*dialog));
    dialog->open();
}

} // namespace AboutLayer
