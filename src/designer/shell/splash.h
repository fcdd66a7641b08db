#pragma once

#include <QElapsedTimer>
#include <QSplashScreen>

namespace Pictora {

// Stays until the main window shows, but for a second at least. A message closes it at once, since it could hide that.
class Splash : public QSplashScreen
{
public:
    Splash();

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    void anotherWindowShows(QWidget &window);
    void finish();

    QElapsedTimer m_age;
};

} // namespace Pictora
