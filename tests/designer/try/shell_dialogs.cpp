/*
 * Makes one named example widget per state: seven wizards taken zero to six rounds ahead, then the
 * about, force-quit and password dialogs. Each wizard is built afresh and worked through its own
 * visible buttons and fields, and the returned vector owns all the widgets.
 */
#include "designer/try/shell_dialogs.h"

#include "designer/shell/about_dialog.h"
#include "designer/shell/force_quit_dialog.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/wizard/flow_wizard.h"

#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

using namespace Pictora;
using namespace Qt::StringLiterals;

namespace {

void press(const QWidget &dialog, const QString &text)
{
    // findChildren also returns hidden widgets, so the visibility test limits clicks to what the
    // dialog shows now. Without a match nothing happens, which lets wizardAt press "Add" on any
    // page.
    for (auto *button : dialog.findChildren<QPushButton *>())
        if (button->text() == text && button->isVisible())
            button->click();
}

void fill(const QWidget &dialog, const QString &field, const QString &text)
{
    for (auto *line : dialog.findChildren<QLineEdit *>(field))
        if (line->isVisible())
            line->setText(text);
}

std::unique_ptr<QWidget> wizardAt(int page)
{
    auto wizard = std::make_unique<FlowWizard>(nullptr);
    wizard->show();
    wizard->findChild<QListWidget *>(u"starts"_s)->setCurrentRow(1);
    // Each round moves on first and fills in afterwards, so the last page reached is filled too.
    // Page 0 runs no round and shows the second start selected.
    for (int i = 0; i < page; ++i) {
        press(*wizard, u"Next >"_s);
        press(*wizard, u"Add"_s);
        fill(*wizard, u"flowName"_s, u"Web to print"_s);
        fill(*wizard, u"Server"_s, u"files.example.com"_s);
        fill(*wizard, u"User"_s, u"anna"_s);
        for (const QString &name : {u"types"_s, u"Folders"_s})
            if (auto *choices = wizard->findChild<QListWidget *>(name); choices && choices->isVisible())
                choices->item(0)->setCheckState(Qt::Checked);
    }
    return wizard;
}

std::unique_ptr<QWidget> forceQuit()
{
    auto dialog = std::make_unique<ForceQuitDialog>();
    dialog->setXml(u"<Data><FlowElements FlowName=\"Proofing\"><Action Plugin=\"Compress\" Object=\"Zip\" "
                   "FileName=\"_0000A3Q_page.pdf\"/></FlowElements></Data>"_s);
    return dialog;
}

std::unique_ptr<QWidget> about()
{
    auto dialog = std::make_unique<AboutLayer::TobAboutDialog>(nullptr);
    // The unique_ptr owns the dialog, so deletion on close would destroy it twice.
    dialog->setAttribute(Qt::WA_DeleteOnClose, false);
    return dialog;
}

} // namespace

std::vector<std::pair<QString, std::unique_ptr<QWidget>>> shellDialogs()
{
    std::vector<std::pair<QString, std::unique_ptr<QWidget>>> dialogs;
    for (int page = 0; page < 7; ++page)
        dialogs.emplace_back(u"wizard-%1"_s.arg(page), wizardAt(page));
    dialogs.emplace_back(u"about"_s, about());
    dialogs.emplace_back(u"force-quit"_s, forceQuit());
    dialogs.emplace_back(u"lock"_s, std::make_unique<GuiLib::NewPasswordDialog>(u"Enter lock password"_s, QString(), true));
    return dialogs;
}
