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
    WarningText, // the same for words, which have to be read
    RefusedInput,
    Bar,
    GroupRow,
    Success,
    Quiet, // second lines, hints, what rests
    Line,  // hairlines between panes, rows and fields
    Ink,   // texts on the canvas
};
QColor tone(Tone tone);

bool isDark(const QPalette &palette);
bool isDark(); // of the application

// All that is painted while this lives is for paper, which is always light.
class OnPaper
{
public:
    OnPaper() { ++s_count; }
    ~OnPaper() { --s_count; }
    OnPaper(const OnPaper &) = delete;
    static bool isTrue() { return s_count > 0; }

private:
    static inline int s_count = 0;
};

int space(int steps = 1); // steps of 4 pixels

} // namespace GuiLib
