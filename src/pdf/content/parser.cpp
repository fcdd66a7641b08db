/*
 * Runs the content interpreter for two receivers: ContentWalker, which passes elements on to the
 * caller's visitor and descends into forms and tiling patterns, and TreeBuilder, which nests
 * copies of them. The walker is itself the visitor that the interpreter calls, so a form met in
 * Begin starts a nested Walk that ends before the outer one goes on. The manager stack, the
 * visited set and the decode budget span all levels of one walk, so ParseContent makes a fresh
 * walker for each call.
 */
#include "pdf/content/parser.h"

#include "pdf/content/operators.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/decode_budget.h"

namespace {
// Stands between the interpreter and the caller's visitor: it leaves out what that does not want, catches what that throws,
// and goes into forms and patterns.
class ContentWalker : public GOVisitor
{
public:
    explicit ContentWalker(GOVisitor &visitor) : visitor_(visitor) {}

    void Walk(std::string_view text, GOResourceManager &resources, const GOProcessingContext &context,
              const GOGraphicState &state)
    {
        managers_.push_back(&resources);
        GOContentInterpreter(text, resources, *this, context, state).Run();
        managers_.pop_back();
    }

private:
    void Begin(const GOElement &element, const GOProcessingContext &context) override;
    void End(const GOElement &element, const GOProcessingContext &context) override;
    void Failed(const GException &error) override { visitor_.Failed(error); }
    void Enter(const GOResource &container, GOProcessingContext context, const GOGraphicState &state);

    GOVisitor &visitor_;
    std::vector<GOResourceManager *> managers_;
    GAVisitedSet entered_;

    // What the insides of all forms and patterns together may decode to.
    GADecodeBudget budget_;
};

class TreeBuilder : public GOVisitor
{
public:
    GOElements TakeElements() { return std::move(root_.children); }

private:
    void Begin(const GOElement &element, const GOProcessingContext &) override
    {
        // The children are held by shared_ptr, so the raw pointers in open_ stay valid while the
        // lists grow.
        open_.push_back(open_.back()->children.emplace_back(std::make_shared<GOElement>(element)).get());
    }
    void End(const GOElement &element, const GOProcessingContext &) override
    {
        // The state at the end of marked content is not known before.
        if (std::holds_alternative<GOMarked>(element.what))
            open_.back()->what = element.what;
        open_.pop_back();
    }

    // The faults stay visible in the tree, as unknown objects and unresolved resources.
    void Failed(const GException &) override {}

    GOElement root_;
    std::vector<GOElement *> open_{&root_};
};
} // namespace

void ContentWalker::Begin(const GOElement &element, const GOProcessingContext &context)
{
    const GOKind kind = element.GetKind();
    if (visitor_.Wants({kind}))
        Attempt([&] { visitor_.Begin(element, context); });
    // Does not depend on whether the form itself is wanted. The insides come between its Begin and
    // its End.
    if (kind == GOKind::Form && visitor_.Wants({GOKind::FormContent})) {
        GOProcessingContext placed = context;
        placed.matrix = element.state.GetMatrix().Then(context.matrix);
        Enter(*std::get<GOPlaced>(element.what).resource, placed, element.state.MakeInherited());
    }
    // A pattern's matrix is relative to the content stream that uses it, not to the current
    // matrix, so the context is passed on unchanged and the state starts afresh.
    for (const GOPaint *paint : {&element.state.Color().fill, &element.state.Color().stroke})
        if (paint->pattern && paint->pattern->object.GetType() == GAType::Stream && visitor_.Wants({GOKind::PatternContent}))
            Enter(*paint->pattern, context, {});
}

void ContentWalker::End(const GOElement &element, const GOProcessingContext &context)
{
    if (visitor_.Wants({element.GetKind()}))
        Attempt([&] { visitor_.End(element, context); });
}

void ContentWalker::Enter(const GOResource &container, GOProcessingContext context, const GOGraphicState &state)
{
    // The outermost manager counts too, so a size of 30 still lets the 30th level in. The depth is
    // tested first: a container met too deep is not marked as entered and can still be shown at a
    // shallower place.
    constexpr std::size_t deepest = 30;
    if (managers_.size() > deepest || !entered_.Enter(container.object))
        return;
    std::string text;
    std::optional<GADict> own;
    // On failure the text stays empty, and the walk goes on after the container.
    Attempt([&] {
        const GAStream stream(container.object);
        context.matrix = GetMatrix(stream.GetDict().Get(kNameMatrix)).Then(context.matrix);
        own = stream.GetDict().FindDict(kNameResources);
        budget_.Extend(stream.GetStoredData().Size());
        text = budget_.ReadAll(*stream.GetDecodedStream());
    });
    GOResourceManager &outer = *managers_.back();
    // Points at the outer manager without owning it; that one lives until this nested walk
    // returns.
    const std::shared_ptr<GOResourceManager> unowned(std::shared_ptr<void>(), &outer);
    GOResourceManager resources(outer.GetFactory(), own.value_or(GADict()), unowned);
    Walk(text, resources, context, state);
}

void ParseContent(std::string_view operators, GOResourceManager &resources, GOVisitor &visitor,
                  const GOProcessingContext &context)
{
    ContentWalker(visitor).Walk(operators, resources, context, {});
}

GOElements ReadContent(std::string_view operators, GOResourceManager &resources)
{
    TreeBuilder builder;
    GOContentInterpreter(operators, resources, builder, {}, {}).Run();
    return builder.TakeElements();
}
