#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Facet {

// Splits PostScript text without running it. A string, a procedure or an array comes whole, as one token.
class TextScanner
{
public:
    explicit TextScanner(std::string_view text) : rest_(text) {}

    // Returns "" at the end. Comments are skipped.
    std::string_view Next();

    // Takes raw bytes, or as many as are left.
    std::string_view Take(std::size_t count);

    std::string_view GetRest() const { return rest_; }

private:
    void SkipBlanksAndComments();
    std::size_t MeasureGroup() const;

    std::string_view rest_;
};

// These read the text of a value. They return nothing when it has another form.
std::optional<double> ReadNumber(std::string_view text);
std::optional<int> ReadInteger(std::string_view text);
std::optional<std::string> ReadString(std::string_view text);

// Returns the texts of the elements of an array or procedure.
std::optional<std::vector<std::string_view>> ReadElements(std::string_view text);

std::optional<std::vector<double>> ReadNumbers(std::string_view text);
std::optional<std::vector<std::vector<double>>> ReadNumberLists(std::string_view text);

// Whole numbers are written in full, others with six digits.
std::string WriteValue(double number);
std::string WriteValues(std::span<const double> numbers, std::string_view brackets = "[]");

// Writes a string literal in seven bits.
std::string WriteString(std::string_view bytes);

} // namespace Facet
