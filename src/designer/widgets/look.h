#pragma once

#include <QPalette>

class QApplication;

namespace GuiLib {

// How the program looks: calm and flat, light or dark as the system is. A desktop that brings a style of its own keeps it.
void applyLook(QApplication &application);

enum class Appearance { System, Light, Dark };

// Takes effect at once.
void setAppearance(Appearance appearance);

// Applies what the preferences say.
void useStoredAppearance();

QPalette paletteFor(bool dark);

} // namespace GuiLib
