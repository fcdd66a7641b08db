/*
 * Answers which colour a tone has at this moment. tone() reads the application's palette afresh on
 * each call: a high contrast palette supplies some of the colours itself, and the table supplies
 * the rest in its light or dark column. While an OnPaper lives, the palette is passed over and the
 * light column is used.
 */
#include "designer/widgets/tones.h"

#include <QGuiApplication>
#include <QPalette>

#include <array>
#include <cstdlib>

namespace GuiLib {

namespace {

struct ToneRow
{
    Tone tone;
    QColor light;
    QColor dark;
};

// The rows must stand in the order of the enum, since tone() finds them by position and does not
// look at their first member. A new tone needs its row at the same place and a larger array size.
const std::array<ToneRow, 20> toneRows{{
    {Tone::Canvas, {255, 255, 255}, {36, 36, 38}},
    {Tone::RunningCanvas, {232, 235, 241}, {47, 50, 57}},
    {Tone::Connection, {160, 160, 160}, {130, 130, 130}},
    {Tone::ConnectionEdge, {236, 236, 236}, {62, 62, 62}},
    {Tone::SelectedConnection, {126, 0, 255}, {180, 125, 255}},
    {Tone::Selection, {210, 220, 255}, {50, 60, 105}},
    {Tone::SelectionEdge, {35, 35, 125}, {150, 165, 255}},
    {Tone::SearchHit, {0, 180, 40}, {20, 110, 50}},
    {Tone::SearchHitEdge, {0, 133, 69}, {90, 210, 130}},
    {Tone::Problem, {146, 13, 13}, {255, 140, 130}},
    {Tone::ProblemGround, {243, 198, 198}, {90, 36, 36}},
    {Tone::Warning, {220, 150, 0}, {240, 180, 70}},
    {Tone::WarningText, {134, 84, 0}, {240, 190, 100}},
    {Tone::WarningGround, {255, 243, 214}, {72, 58, 30}},
    {Tone::RefusedInput, {255, 236, 236}, {70, 38, 40}},
    {Tone::Bar, {166, 202, 240}, {60, 95, 140}},
    {Tone::Success, {0, 133, 69}, {90, 210, 130}},
    {Tone::Quiet, {105, 108, 117}, {155, 158, 168}},
    {Tone::Line, {220, 221, 226}, {62, 63, 68}},
    {Tone::Ink, {32, 34, 40}, {228, 229, 234}},
}};

} // namespace

bool isDark(const QPalette &palette)
{
    // Judges by contrast rather than by a fixed limit: a palette is dark when its text is lighter
    // than its window.
    return palette.color(QPalette::WindowText).lightness() > palette.color(QPalette::Window).lightness();
}

bool isHighContrast(const QPalette &palette)
{
    // Lightness runs from 0 to 255. Pure black on white differs by 255 and counts; a text of
    // lightness 10 on white differs by 245 and does not.
    constexpr int almostAll = 250;
    return std::abs(palette.color(QPalette::WindowText).lightness() - palette.color(QPalette::Window).lightness()) > almostAll;
}

bool isDark()
{
    return !OnPaper::isTrue() && isDark(QGuiApplication::palette());
}

QColor tone(Tone tone)
{
    // Only grounds, texts and lines follow the user's palette here. Signal colours such as Problem
    // fall through to the table.
    if (const QPalette palette = QGuiApplication::palette(); isHighContrast(palette) && !OnPaper::isTrue()) {
        if (tone == Tone::Canvas || tone == Tone::RunningCanvas)
            return palette.color(QPalette::Base);
        if (tone == Tone::Ink || tone == Tone::Quiet || tone == Tone::Line || tone == Tone::Connection)
            return palette.color(QPalette::Text);
    }
    const ToneRow &row = toneRows[size_t(tone)];
    return isDark() ? row.dark : row.light;
}

int space(int steps)
{
    return 4 * steps;
}

} // namespace GuiLib
