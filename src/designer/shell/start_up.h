#pragma once

#include "platform/single_instance.h"

class QApplication;
class QSplashScreen;

namespace Pictora {

class WorkspaceCore;

// What comes before the first window: names, look, language, one program at a time, the splash.
class StartUp
{
public:
    explicit StartUp(QApplication &application);
    ~StartUp();

    bool handedOver() const { return m_handedOver; } // to a designer that runs already
    QStringList files() const { return m_files; }
    void serve(WorkspaceCore &core); // starts it, and gives it what later starts send

private:
    QStringList m_files;
    std::unique_ptr<platform::SingleInstance> m_instance;
    std::unique_ptr<QSplashScreen> m_splash;
    bool m_handedOver = false;
};

} // namespace Pictora
