#pragma once

#include "pdf/postscript/multiplemaster/type1_program.h"

namespace Facet {

// The axes and masters of a Multiple Master font. It turns design coordinates into one weight for each master.
class FacetMMSpace
{
public:
    // Returns nothing when the font has no design space, or one that contradicts itself.
    static std::optional<FacetMMSpace> Of(const Type1Font &font);

    // The names of the axes, such as "Weight". Empty when the font does not name them all.
    const std::vector<std::string> &GetAxisTypes() const { return axisTypes_; }

    // Clamps the requested coordinates to their axes and takes the others from the font's default.
    // Returns nothing when an axis is left without a coordinate.
    std::optional<std::vector<double>> GetDesignVector(const std::map<std::string, int> &request) const;

    // Returns nothing when the font cannot say, or when the weights don't add up to 1.
    std::optional<std::vector<double>> GetWeights(const std::vector<double> &design) const;

private:
    // The points of a piecewise linear map, each a design coordinate and its normalized value.
    using AxisMap = std::vector<std::vector<double>>;

    bool IsConsistent() const;
    std::vector<double> ComputeWeights(const std::vector<double> &design) const;

    // For each master its normalized coordinates.
    std::vector<std::vector<double>> masters_;
    std::vector<AxisMap> axes_;
    std::vector<std::string> axisTypes_;

    // Charstrings that normalize a design vector, and that convert a normalized one into weights. Empty when there is none.
    std::string normalizeProgram_;
    std::string convertProgram_;

    std::vector<double> defaultDesign_;
    std::vector<double> defaultWeights_;
};

} // namespace Facet
