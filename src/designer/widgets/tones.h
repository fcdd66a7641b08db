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
    // The warning colour with enough contrast for text.
    WarningText,
    WarningGround,
    RefusedInput,
    Bar,
    Success,
    // For second lines, hints and inactive things.
    Quiet,
    // For hairlines between panes, rows and fields.
    Line,
    // For texts on the canvas.
    Ink,
};
QColor tone(Tone tone);

bool isDark(const QPalette &palette);

// True for the palettes of people who need black on white, or white on black, to read.
bool isHighContrast(const QPalette &palette);

// Whether the application's palette is dark.
bool isDark();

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

// A distance in steps of 4 pixels.
int space(int steps = 1);

} // namespace GuiLib
