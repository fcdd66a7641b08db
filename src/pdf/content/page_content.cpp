/*
 * Connects pages and documents to the content parser and generator. ProcessPage joins the streams
 * of a page into one text and has it parsed for a visitor, and ProcessDocument does so page by
 * page before it turns to bookmarks and form fields. ReadPageContent returns the elements instead,
 * and StorePageContent turns elements back into contents and resources.
 */
#include "pdf/content/page_content.h"

#include "foundation/events/progress.h"
#include "pdf/content/generator.h"
#include "pdf/content/parser.h"
#include "pdf/document/document.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/decode_budget.h"

// Builds the managers from the end of the chain, passing the previous one to the next, and returns
// the one for the chain's first dictionary. An empty chain gives null, so the callers here, which
// dereference the result, need at least one dictionary.
std::shared_ptr<GOResourceManager> GetPageResources(const GOPage &page, GOObjectFactory &factory)
{
    const std::vector<GADict> chain = page.GetResourceChain();
    std::shared_ptr<GOResourceManager> manager;
    for (auto resources = chain.rbegin(); resources != chain.rend(); ++resources)
        manager = std::make_shared<GOResourceManager>(factory, *resources, manager);
    return manager;
}

// A line end stands between the streams, so that a comment ends with its stream.
static std::string joinContentStreams(const GOPage &page)
{
    std::string text;
    GADecodeBudget budget;
    GAVisitedSet known;
    for (const GAStream &stream : page.GetContentStreams()) {
        // The budget grows by the stored size when a stream is first met. A stream of 1,000 bytes
        // that is listed ten times adds 1,000, not 10,000, though its text is appended ten times.
        if (known.Enter(stream))
            budget.Extend(stream.GetStoredData().Size());
        text.append(budget.ReadAll(*stream.GetDecodedStream())).push_back('\n');
    }
    return text;
}

GOElements ReadPageContent(const GOPage &page, GOObjectFactory &factory)
{
    return ReadContent(joinContentStreams(page), *GetPageResources(page, factory));
}

void ProcessPage(const GOPage &page, GOObjectFactory &factory, GOVisitor &visitor)
{
    // A step runs even when the visitor wants nothing from it, so 0.05 + 0.85 + 0.05 + 0.05 adds
    // up to the whole.
    constexpr double contentWeight = 0.85;
    constexpr double otherWeight = 0.05;
    GOProcessingContext context{.document = &page.GetDocument(), .page = &page};
    const GProgressStep whole(1);
    const auto runStep = [](double weight, auto run) {
        const GProgressStep step(weight);
        run();
    };
    runStep(otherWeight, [&] { visitor.Attempt([&] { visitor.BeginPage(context); }); });
    runStep(contentWeight, [&] {
        if (!visitor.Wants({GOKind::Resources, GOKind::Contents, GOKind::Elements}))
            return;
        std::string text;
        // If the streams cannot be read, the text stays empty and ParseContent still runs.
        visitor.Attempt([&] { text = joinContentStreams(page); });
        ParseContent(text, *GetPageResources(page, factory), visitor, context);
    });
    runStep(otherWeight, [&] {
        if (!visitor.Wants({GOKind::Annotation}))
            return;
        for (const GOAnnotation &annotation : page.GetAnnotations())
            visitor.Attempt([&] { visitor.VisitAnnotation({context.document, &page, &annotation, {}}); });
    });
    runStep(otherWeight, [&] { visitor.Attempt([&] { visitor.EndPage(context); }); });
}

void ProcessDocument(GODocument &document, GOObjectFactory &factory, GOVisitor &visitor)
{
    const GOProcessingContext context{.document = &document};
    visitor.Attempt([&] { visitor.VisitDocument(context); });
    if (visitor.Wants({GOKind::Page})) {
        const GOMapperSuspender suspender(document);
        const GProgressStep whole(1);
        for (int index = 0; index < document.GetPageCount(); ++index) {
            const GProgressStep step(1.0 / document.GetPageCount());
            ProcessPage(document.GetPage(index), factory, visitor);
        }
    }
    if (const auto outline = document.GetOutline(); outline && visitor.Wants({GOKind::Bookmark}))
        for (const GOBookmark &item : outline->GetDescendants())
            visitor.Attempt([&] { visitor.VisitBookmark(item, context); });
    if (visitor.Wants({GOKind::Object}))
        for (const GOInteractiveFormField &field : document.GetFormManager().GetAllFields())
            visitor.Attempt([&] { visitor.VisitField(field, context); });
}

void StorePageContent(GOPage &page, GOObjectFactory &factory, const GOElements &elements)
{
    const GAViewChange viewChange(factory.GetDocument());
    GOResourceManager resources(factory, GADict(factory.GetDocument().AddIndirect(GADict())));

    // Every name stays, since forms without resources and operators that are carried through may use it.
    for (const GADict &inEffect : page.GetResourceChain()) {
        // Merging ends with the first dictionary that has entries: after an empty one and one with
        // three entries, a third is left out.
        resources.MergeFrom(inEffect);
        if (inEffect.GetCount() > 0)
            break;
    }
    // GenerateContent works with the same manager, so the resources are taken from it afterwards.
    std::string text = GenerateContent(elements, resources);
    page.SetAlternativeContents(std::move(text), resources.GetResources());
}
