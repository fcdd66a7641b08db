#pragma once

#include "pdf/postscript/multiplemaster/type1_program.h"

namespace Facet {

// The axes and masters of a Multiple Master font. It turns design coordinates into one weight for each master.
class FacetMMSpace
{
public:
    // Says what is wrong. Each text names the font.
    using Messages = std::vector<std::string>;

    // Returns nothing when the font has no design space, or one that contradicts itself.
    static std::optional<FacetMMSpace> Of(const Type1Font &font, Messages &messages);

    // The names of the axes, such as "Weight". Empty when the font does not name them all.
    const std::vector<std::string> &GetAxisTypes() const { return axisTypes_; }

    // Gives an axis a second name by which coordinates may be requested.
    void SetAxisLabel(std::size_t axis, std::string label);

    // Clamps the requested coordinates to their axes and takes the others from the font's default.
    // Returns nothing when an axis is left without a coordinate.
    std::optional<std::vector<double>> GetDesignVector(const std::map<std::string, int> &request, Messages &messages) const;

    // Returns nothing when the font cannot say, or when the weights don't add up to 1.
    std::optional<std::vector<double>> GetWeights(const std::vector<double> &design, Messages &messages) const;

private:
    // The points of a piecewise linear map, each a design coordinate and its normalized value.
    using AxisMap = std::vector<std::vector<double>>;

    // Returns "" for a sound description.
    std::string_view FindFault() const;
    std::optional<double> FindRequested(std::size_t axis, const std::map<std::string, int> &request) const;
    double Clamp(std::size_t axis, double coordinate, Messages &messages) const;
    std::vector<double> ComputeWeights(const std::vector<double> &design, Messages &messages) const;
    void Report(std::string_view text, Messages &messages) const;

    std::string fontName_;

    // For each master its normalized coordinates.
    std::vector<std::vector<double>> masters_;
    std::vector<AxisMap> axes_;
    std::vector<std::string> axisTypes_;
    std::vector<std::string> axisLabels_;

    // Charstrings that normalize a design vector, and that convert a normalized one into weights. Empty when there is none.
    std::string normalizeProgram_;
    std::string convertProgram_;

    std::vector<double> defaultDesign_;
    std::vector<double> defaultWeights_;
};

} // namespace Facet
