#pragma once

#include <QMenu>

namespace ZECore {
struct HelpMenuItem;
}

namespace GuiLib {

// The pages and documents of this edition. An entry without a target is disabled, one that the edition hides is left out.
class HelpMenuActions : public QMenu
{
    Q_OBJECT

public:
    explicit HelpMenuActions(QWidget *window);

private:
    void addAbout();
    void addLanguageTool();
    void addDocuments();
    void addOnlineResources();
    void addPage(QMenu &menu, const QString &name, const ZECore::HelpMenuItem &item, const QString &text, const QUrl &builtIn);
    QAction *addDocument(const QString &name, const ZECore::HelpMenuItem &item, const QString &text, const QString &path);

    // Null for a hidden item.
    QAction *addEntry(QMenu &menu, const QString &name, const ZECore::HelpMenuItem &item, const QString &text);

    // Has the action call `open` with its name as the title of messages. Disables it when the target is empty.
    void setTarget(QAction *action, const QString &target, const std::function<void(const QString &)> &open);
};

} // namespace GuiLib
