#pragma once

#include "pdf/content/resource_manager.h"
#include "pdf/content/visitor.h"
#include "pdf/document/content_lexer.h"

#include <set>

// Runs the operators of one content stream, and hands every element to a visitor. It does not look into forms or patterns.
// An operator that is unknown or has wrong operands becomes a GOUnknownObject.
class GOContentInterpreter
{
public:
    GOContentInterpreter(std::string_view text, GOResourceManager &resources, GOVisitor &visitor,
                         const GOProcessingContext &context, GOGraphicState state);
    void Run();

private:
    using Self = GOContentInterpreter;

    // In `operands`, n stands for a number, / for a name, ( for a string and [ for an array; * leaves the check to the function.
    struct Operator
    {
        std::string_view operands;
        std::function<void(Self &)> run;

        // It does nothing else, so it may stand in the contents twice.
        bool setsParameter = false;
    };
    using OperatorTable = std::unordered_map<std::string_view, Operator>;

    static const OperatorTable &GetOperators();
    static void AddStateOperators(OperatorTable &table);
    static void AddColorOperators(OperatorTable &table);
    static void AddPathOperators(OperatorTable &table);
    static void AddTextOperators(OperatorTable &table);
    static void AddObjectOperators(OperatorTable &table);

    void Execute();
    void DropStrayOperands(std::string_view types);
    bool HasOperands(std::string_view types) const;
    double GetNumber(std::size_t index) const { return operation_.operands[index].GetReal(); }
    GPoint GetPoint(std::size_t index) const { return {GetNumber(index), GetNumber(index + 1)}; }
    GMatrix GetMatrix() const;

    // Reports a resource that is missing or unreadable, and returns a stand-in for it.
    GOResourcePtr Resolve(GOResource::Kind kind, GNameAtom name, GError missing);

    void Emit(decltype(GOElement::what) what);
    void CarryThrough(std::string_view text);
    void Reject(GError error);

    void Save();
    void Restore();
    void SetDash();
    void SetColorSpace(GOPaint GOColorState::*paint);
    void SetColor(GOPaint GOColorState::*paint, const GOColorSpacePtr &space);

    void AddSegment(GPathSegment::Kind kind);
    void Paint(bool stroked, GOFillRule fillRule);

    void BeginText();
    void EndText();
    void MoveText(const GOText::Move &move);
    void ShowText(std::span<const GAObject> pieces);
    void ShowOnNextLine();

    void Mark(bool isPoint, bool hasProperties);
    void EndMarkedSequence();
    void ReadInlineImage();

    GOContentLexer lexer_;
    GOOperation operation_;
    GOResourceManager &resources_;
    GOVisitor &visitor_;
    const GOProcessingContext &context_;
    GOGraphicState state_;
    std::vector<GOGraphicState> savedStates_;

    int patternChoices_ = 0;

    GPathData path_;
    GOFillRule clipRule_ = GOFillRule::None;
    bool isPathInterrupted_ = false;

    int textObjects_ = 0;
    GOText nextText_;
    bool hasClippingText_ = false;

    std::vector<GOElement> openSequences_;

    // The open sequences that are nested too deeply to become elements, and are carried through.
    int excessSequences_ = 0;
    int compatibilityDepth_ = 0;
    int carriedPieces_ = 0;

    // Some readers act on an operator that we reject. So what its parameter is from then on is unsure.
    std::set<std::string_view> rejected_;
    std::map<std::pair<GOResource::Kind, std::uint32_t>, GOResourcePtr> resolved_;
};
