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

    // True when another designer runs already and has taken over the files.
    bool handedOver() const { return m_handedOver; }

    QStringList files() const { return m_files; }

    // Starts the core and passes on to it what later starts of the program send.
    void serve(WorkspaceCore &core);

private:
    QStringList m_files;
    std::unique_ptr<platform::SingleInstance> m_instance;
    std::unique_ptr<QSplashScreen> m_splash;
    bool m_handedOver = false;
};

} // namespace Pictora
