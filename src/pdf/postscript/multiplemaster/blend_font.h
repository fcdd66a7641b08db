#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// True when a program without PFB segments describes a design space.
bool IsMultipleMaster(std::string_view program);

// Writes a plain Type 1 program for one instance of a Multiple Master font. The design gives coordinates for the axes Weight,
// Width, OpticalSize and Style; they are clamped, and axes left out keep the font's default. The instance is named after its
// coordinates, as in "ABCMM_215_600_". Returns nothing when the font has no design space or no weights for that design.
// Damaged charstrings and a program that is cut off throw GFException. `messages` gets what was wrong or had to be changed, and
// why there is no instance.
std::optional<std::string> CreateMMInstance(std::string_view program, const std::map<std::string, int> &design,
                                            std::vector<std::string> *messages = nullptr);
