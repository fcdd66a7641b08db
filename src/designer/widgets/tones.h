#pragma once

#include <QColor>

class QPalette;

namespace GuiLib {

// Colours that mean something. Ask when painting: the answer follows the palette in force, light or dark.
enum class Tone {
    Canvas,
    RunningCanvas,
    Connection,
    ConnectionEdge,
    SelectedConnection,
    Selection,
    SelectionEdge,
    SearchHit,
    SearchHitEdge,
    Problem,
    ProblemGround,
    Warning,
    RefusedInput,
    Bar,
    GroupRow,
    Success,
    Quiet, // second lines, hints, what rests
    Line,  // hairlines between panes, rows and fields
};
QColor tone(Tone tone);
QColor tone(Tone tone, bool dark); // for paper, which is always light

bool isDark(const QPalette &palette);
bool isDark(); // of the application

int space(int steps = 1); // steps of 4 pixels

} // namespace GuiLib
