#pragma once

#include <QObject>

namespace GuiLib {

// Opens the context menu of what has the keyboard with Shift+F10, since many keyboards have no menu key. One serves the whole
// application.
class MenuKey : public QObject
{
public:
    explicit MenuKey(QObject *application);

protected:
    bool eventFilter(QObject *object, QEvent *event) override;
};

} // namespace GuiLib
