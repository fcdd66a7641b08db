#pragma once

class QMenu;
class QWidget;

namespace Pictora {

// Pages and documents of this edition. What has no target is greyed out, what the edition hides is left out.
QMenu *makeHelpMenu(QWidget *window);

} // namespace Pictora
