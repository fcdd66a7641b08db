#pragma once

class QApplication;

namespace GuiLib {

// Gives the program its look: calm and flat, light or dark as the desktop is. A desktop that brings a style of its own keeps it.
void applyLook(QApplication &application);

// Installs our light or dark palette.
void usePalette(bool dark);

} // namespace GuiLib
