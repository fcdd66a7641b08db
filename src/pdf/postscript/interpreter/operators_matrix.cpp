// The graphics state and its matrix.

#include "pdf/postscript/interpreter/operators.h"

namespace {

// A gstate object holds nothing but a matrix, so that is all currentgstate and setgstate carry
// over.
struct GStateBody : PSBody
{
    PSMatrix matrix;
};

// The elements a b c d x y take a point (p, q) to (a*p + c*q + x, b*p + d*q + y).
constexpr PSMatrix kIdentityMatrix = {1, 0, 0, 1, 0, 0};
constexpr std::size_t kMatrixLength = kIdentityMatrix.size();

// The last entry of graphicsStates is the current state. The reference must not be kept across a
// change in the size of that stack.
PSMatrix &currentMatrix(PSMachine &machine)
{
    return machine.graphicsStates.back();
}

// The first matrix is applied first.
PSMatrix product(const PSMatrix &first, const PSMatrix &second)
{
    // Moving by (10, 20) and then scaling by 2 is the product of 1 0 0 1 10 20 and 2 0 0 2 0 0,
    // which gives 2 0 0 2 20 40: the scaling also applies to the shift.
    const auto [a, b, c, d, x, y] = second;
    return {first[0] * a + first[1] * c, first[0] * b + first[1] * d,     first[2] * a + first[3] * c,
            first[2] * b + first[3] * d, first[4] * a + first[5] * c + x, first[4] * b + first[5] * d + y};
}

PSMatrix inverse(const PSMatrix &matrix)
{
    const auto [a, b, c, d, x, y] = matrix;
    const float determinant = a * d - b * c;
    // Only a determinant of exactly 0 is refused. For 2 0 0 2 20 40 it is 4, and the inverse is
    // 0.5 0 0 0.5 -10 -20. The zeros b and c come out as -0, which coordinate tidies up.
    Require(determinant != 0, PSError::UndefinedResult);
    return {d / determinant,
            -b / determinant,
            -c / determinant,
            a / determinant,
            (y * c - x * d) / determinant,
            (x * b - a * y) / determinant};
}

PSObject matrixArrayAt(const PSMachine &machine, std::size_t depth)
{
    const PSObject array = machine.At(depth, PSType::Array);
    // A longer array is refused as well, not cut down to its first six elements.
    Require(array.length == kMatrixLength, PSError::RangeCheck);
    return array;
}

// Returns a copy as floats, so the result may later be written into the very array that it was
// read from.
PSMatrix matrixAt(const PSMachine &machine, std::size_t depth)
{
    PSMatrix matrix;
    std::ranges::transform(matrixArrayAt(machine, depth).Elements(), matrix.begin(), [](const PSObject &element) {
        Require(element.IsNumber(), PSError::TypeCheck);
        return element.Number();
    });
    return matrix;
}

// Adding 0 turns -0 into 0.
PSObject coordinate(float value)
{
    return RealResult(value + 0.0);
}

// Fills the array on top of the stack, which then replaces that many operands.
void answerWithMatrix(PSMachine &machine, std::size_t operandCount, const PSMatrix &matrix)
{
    const PSObject array = matrixArrayAt(machine, 0);
    // The results are all converted before the operand array is touched, so a number that cannot
    // be converted leaves the array unchanged.
    std::array<PSObject, kMatrixLength> elements;
    std::ranges::transform(matrix, elements.begin(), coordinate);
    std::ranges::copy(elements, machine.memory.ElementsToChange(array).begin());
    machine.Replace(operandCount, array);
}

void opGSave(PSMachine &machine)
{
    // Room is asked for first, so if it is refused the stack of states has not changed.
    machine.memory.MakeRoom(machine.graphicsStates);
    machine.graphicsStates.push_back(currentMatrix(machine));
}

void opGRestoreAll(PSMachine &machine)
{
    // The bottom matrix becomes both the saved state and the current one. It is copied first
    // because assign must not be given a reference to an element of the vector it overwrites.
    machine.graphicsStates.assign(2, PSMatrix(machine.graphicsStates.front()));
}

void opGRestore(PSMachine &machine)
{
    // Two entries mean that no gsave is open: the bottom is the state to return to and the top is
    // the current one. Then the top is reset and the bottom kept, so a surplus grestore can be
    // repeated and the stack never runs empty.
    if (machine.graphicsStates.size() > 2)
        machine.graphicsStates.pop_back();
    else
        opGRestoreAll(machine);
}

void opGState(PSMachine &machine)
{
    GStateBody &state = machine.memory.New<GStateBody>();
    state.matrix = currentMatrix(machine);
    machine.Push(PSObject::Of(PSType::GState, state));
}

PSMatrix &matrixOfGState(const PSMachine &machine)
{
    // Gives the matrix inside the object itself, so currentgstate can write through it and
    // setgstate can read from it.
    return static_cast<GStateBody *>(machine.At(0, PSType::GState).body)->matrix;
}

void setMatrixAndPop(PSMachine &machine, const PSMatrix &matrix)
{
    // Copied before the pop, as the matrix may lie inside the operand being removed.
    currentMatrix(machine) = matrix;
    machine.Pop();
}

void opInitMatrix(PSMachine &machine)
{
    currentMatrix(machine) = kDefaultMatrix;
}

void opMatrix(PSMachine &machine)
{
    const PSObject array = machine.memory.NewArray(kMatrixLength);
    // The new array gets integers and not reals, unlike the arrays filled by answerWithMatrix.
    std::ranges::transform(kIdentityMatrix, array.Elements().begin(),
                           [](float one) { return PSObject::Integer(static_cast<int>(one)); });
    machine.Push(array);
}

void opConcatMatrix(PSMachine &machine)
{
    const PSMatrix first = matrixAt(machine, 2);
    // Both factors are multiplied before the third array is written, so that array may be the same
    // as one of them.
    answerWithMatrix(machine, 3, product(first, matrixAt(machine, 1)));
}

// Returns 1 when the optional matrix operand is there, else 0.
std::size_t countMatrixOperand(const PSMachine &machine)
{
    // The result also serves as a depth: with the matrix on top the numbers start at 1, else at 0.
    // An array of another length is not taken for a matrix.
    return machine.At(0).Is(PSType::Array) && machine.At(0).length == kMatrixLength ? 1 : 0;
}

std::array<float, 2> pairAt(const PSMachine &machine, std::size_t depth)
{
    // The second number is nearer to the top, so it is read from the smaller depth.
    return {machine.NumberAt(depth + 1), machine.NumberAt(depth)};
}

// Fills the matrix operand with the transformation, or applies it to the current matrix when there is none.
void applyTransformation(PSMachine &machine, std::size_t numberCount, const PSMatrix &transformation)
{
    if (countMatrixOperand(machine) > 0)
        return answerWithMatrix(machine, numberCount + 1, transformation);
    // The new transformation comes first, so it works in the current coordinates. Under a scaling
    // by 2, a translation by 10 moves the origin by 20.
    currentMatrix(machine) = product(transformation, currentMatrix(machine));
    machine.Pop(numberCount);
}

void opTranslate(PSMachine &machine)
{
    const auto [x, y] = pairAt(machine, countMatrixOperand(machine));
    applyTransformation(machine, 2, {1, 0, 0, 1, x, y});
}

void opScale(PSMachine &machine)
{
    const auto [x, y] = pairAt(machine, countMatrixOperand(machine));
    applyTransformation(machine, 2, {x, 0, 0, y, 0, 0});
}

void opRotate(PSMachine &machine)
{
    const double angle = machine.NumberAt(countMatrixOperand(machine));
    const float sine = SineOfDegrees(angle);
    // The cosine is the sine of an angle 90 degrees larger, so one function serves for both. An
    // angle of 90 gives 0 1 -1 0 0 0, apart from rounding, which turns (1, 0) into (0, 1).
    const float cosine = SineOfDegrees(angle + 90);
    applyTransformation(machine, 1, {cosine, sine, -sine, cosine, 0, 0});
}

enum class Direction { Forward, Inverse };
enum class Mapped { Point, Distance };

template<Direction direction, Mapped mapped>
void opTransform(PSMachine &machine)
{
    const std::size_t depth = countMatrixOperand(machine);
    const auto [x, y] = pairAt(machine, depth);
    PSMatrix matrix = depth > 0 ? matrixAt(machine, 0) : currentMatrix(machine);
    // A distance has no origin, so the shift is dropped. Doing this before inverting is enough,
    // since the inverse of a matrix without a shift has none either.
    if (mapped == Mapped::Distance)
        matrix[4] = matrix[5] = 0;
    // The point is carried as the shift of a matrix, so product does the mapping. With 2 0 0 2 20
    // 40, the point (1, 1) becomes (22, 42) and the distance (1, 1) becomes (2, 2).
    const PSMatrix image = product({1, 0, 0, 1, x, y}, direction == Direction::Inverse ? inverse(matrix) : matrix);
    // Both coordinates are converted before the stack is changed, so a failing conversion leaves
    // the operands in place.
    const PSObject imageY = coordinate(image[5]);
    machine.Replace(depth + 2, coordinate(image[4]));
    machine.Push(imageY);
}

} // namespace

PSOperators GetMatrixOperators()
{
    // The counts given to answerWithMatrix include the array being filled: 1 for currentmatrix,
    // but 2 for invertmatrix, which also takes the matrix to invert.
    static constexpr PSOperator kOperators[] = {
        {"gsave", opGSave},
        {"grestore", opGRestore},
        {"grestoreall", opGRestoreAll},
        {"gstate", opGState},
        {"currentgstate", [](PSMachine &machine) { matrixOfGState(machine) = currentMatrix(machine); }},
        {"setgstate", [](PSMachine &machine) { setMatrixAndPop(machine, matrixOfGState(machine)); }},
        {"initgraphics", opInitMatrix},
        {"initmatrix", opInitMatrix},
        {"defaultmatrix", [](PSMachine &machine) { answerWithMatrix(machine, 1, kDefaultMatrix); }},
        {"currentmatrix", [](PSMachine &machine) { answerWithMatrix(machine, 1, currentMatrix(machine)); }},
        {"setmatrix", [](PSMachine &machine) { setMatrixAndPop(machine, matrixAt(machine, 0)); }},
        {"matrix", opMatrix},
        {"identmatrix", [](PSMachine &machine) { answerWithMatrix(machine, 1, kIdentityMatrix); }},
        {"concat", [](PSMachine &machine) { setMatrixAndPop(machine, product(matrixAt(machine, 0), currentMatrix(machine))); }},
        {"concatmatrix", opConcatMatrix},
        {"invertmatrix", [](PSMachine &machine) { answerWithMatrix(machine, 2, inverse(matrixAt(machine, 1))); }},
        {"translate", opTranslate},
        {"scale", opScale},
        {"rotate", opRotate},
        {"transform", opTransform<Direction::Forward, Mapped::Point>},
        {"dtransform", opTransform<Direction::Forward, Mapped::Distance>},
        {"itransform", opTransform<Direction::Inverse, Mapped::Point>},
        {"idtransform", opTransform<Direction::Inverse, Mapped::Distance>},
    };
    return kOperators;
}
