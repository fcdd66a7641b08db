#pragma once

#include "pdf/postscript/charstrings/charstring.h"

#include <optional>

// The stems of one direction, fitted to whole pixels, and the piecewise linear map from font units to pixels that follows
// from them. Horizontal stems map y, vertical ones x.
class StemGrid
{
public:
    // Without stems a coordinate becomes scale * coordinate + offset. The hint data must outlive the grid.
    StemGrid(GFStemDirection direction, const GFHintData &hints, double scale, double offset);

    // Vertical stems are placed in relation to the side bearing and the advance width.
    void SetMetrics(double sideBearing, double width);

    // Takes one stem, or three that are to be spaced evenly. A stem that overlaps an earlier one is ignored.
    void Add(std::span<const GFStem> stems);

    // Begins a new set of stems. An edge that returns in it keeps its pixel.
    void Reset();

    // Must be called between adding stems and mapping.
    void Fit();

    double Map(double coordinate) const;
    double Unmap(double pixel) const;

    struct Edge
    {
        double position;
        double pixel;
    };

    // In ascending order of position. The pixels grow too: they are mirrored when the scale is negative.
    const std::vector<Edge> &GetEdges() const { return edges_; }

private:
    enum class Zone { None, Top, Bottom };

    struct Stem
    {
        bool IsGhost() const;
        double GetPixelWidth() const { return high.pixel - low.pixel; }
        void Place(double lowPixel, double pixelWidth);
        void Center(double pixel, double pixelWidth);
        void Shift(double pixels) { Place(low.pixel + pixels, GetPixelWidth()); }

        Edge low;
        Edge high;
        Zone zone = Zone::None;
    };

    Stem MakeStem(GFStem given) const;
    double SnapWidth(double width) const;
    void AlignToZone(Stem &stem) const;
    double RoundWidth(const Stem &stem) const;
    void AddThree(std::span<const GFStem> given);
    std::optional<double> FindPreviousPixel(const Edge &edge) const;
    bool ReusePreviousSet();
    void FitHorizontal();
    void RoundStem(Stem &stem) const;
    void FitGroup(std::span<Stem> group, Zone zone);
    void StackEdges(std::span<Edge *const> edges, const Edge &lower, const Edge &upper) const;
    void FitBetweenLimits(std::span<Stem> stems);
    void ShareRoom(std::span<Stem> stems) const;
    void FitVertical();
    const Edge *FindRetained(const Edge &edge) const;
    void TakeRetainedPixels(Stem &stem) const;
    void CollectEdges();

    bool horizontal_;
    const GFHintData &hints_;
    double sign_;
    double scale_;
    double offset_;
    double sideBearing_ = 0;
    double width_ = 0;
    std::vector<Stem> stems_;
    std::vector<Edge> edges_;

    // The edges of the set before this one.
    std::vector<Edge> previousEdges_;

    // The vertical edges of all earlier sets that have a pixel of their own.
    std::vector<Edge> retainedEdges_;

    bool changed_ = false;

    // Three stems that came together are placed at once, and are the last of their set.
    bool hasThree_ = false;
};
