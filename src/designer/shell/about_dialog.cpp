#include "designer/shell/about_dialog.h"

#include "designer/shell/product.h"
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

namespace Pictora {

namespace {

constexpr std::pair<const char *, const char *> components[] = {
    {"Qt", "GNU Lesser General Public License 3"},
    {"gSOAP", "gSOAP Public License / GNU General Public License 2"},
    {"libxml2, libxslt", "MIT License"},
    {"libarchive", "BSD License"},
    {"GMime", "GNU Lesser General Public License 2.1"},
    {"Exempi, XMP Toolkit", "BSD License"},
    {"curl", "curl License"},
    {"OpenSSL", "Apache License 2"},
    {"SQLite", "Public domain"},
    {"zlib", "zlib License"},
    {"Fontconfig", "MIT License"},
};

QString credits()
{
    const QString own = EnvManager::instance() ? EnvManager::instance()->getCustomCopyrightTextLong() : QString();
    if (!own.isEmpty())
        return own;
    QString text = AboutDialog::tr("%1 contains the work of others:").arg(EnvManager::displayName()) + u"\n\n"_s;
    for (const auto &[name, licence] : components)
        text += u"%1: %2\n"_s.arg(QLatin1StringView(name), QLatin1StringView(licence));
    return text;
}

QPlainTextEdit *readOnly(const QString &text)
{
    auto *field = new QPlainTextEdit(text);
    field->setReadOnly(true);
    return field;
}

} // namespace

AboutDialog::AboutDialog(QWidget *parent) : QDialog(parent)
{
    setWindowTitle(tr("About %1").arg(EnvManager::displayName()));
    setObjectName(u"about"_s);
    setAttribute(Qt::WA_DeleteOnClose);
    auto *picture = new QLabel;
    const QPixmap custom(EnvManager::appCustomAboutPicture({}));
    picture->setPixmap(custom.isNull() ? productPicture(devicePixelRatio()) : custom);
    auto *pages = new QTabWidget;
    pages->addTab(makeAboutPage(), tr("About"));
    pages->addTab(makeSupportPage(), tr("Support info"));
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, space(3));
    layout->setSpacing(space(3));
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(picture);
    for (QWidget *part : std::initializer_list<QWidget *>{pages, buttons}) {
        auto *row = new QHBoxLayout;
        row->setContentsMargins(space(4), 0, space(4), 0);
        row->addWidget(part);
        layout->addLayout(row);
    }
}

QWidget *AboutDialog::makeAboutPage()
{
    auto *page = new QWidget;
    auto *layout = new QVBoxLayout(page);
    const EnvManager *edition = EnvManager::instance();
    if (const QString links = edition ? edition->getCustomLinkText() : QString(); !links.isEmpty()) {
        auto *label = new QLabel(links);
        label->setOpenExternalLinks(true);
        layout->addWidget(label);
    }
    if (const QString rights = edition ? edition->getCustomCopyrightTextShort() : QString(); !rights.isEmpty())
        layout->addWidget(new QLabel(rights));
    layout->addWidget(readOnly(credits()));
    return page;
}

QWidget *AboutDialog::makeSupportPage()
{
    auto *page = new QWidget;
    auto *copy = new QPushButton(tr("Copy to Clipboard"));
    connect(copy, &QPushButton::clicked, this, [] { QGuiApplication::clipboard()->setText(supportInfo()); });
    auto *layout = new QVBoxLayout(page);
    layout->addWidget(readOnly(supportInfo()));
    layout->addWidget(copy, 0, Qt::AlignRight);
    return page;
}

} // namespace Pictora
