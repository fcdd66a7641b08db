/*
 * Runs one input three ways: as page operators that are parsed and generated again, as the program
 * of a calculator function, and as a whole file whose objects and first page are read. Each way
 * goes through Attempt of one visitor, whose callbacks do nothing. No result is compared or kept.
 */
#include "pdf/content/generator.h"
#include "pdf/content/image.h"
#include "pdf/content/page_content.h"
#include "pdf/content/parser.h"
#include "pdf/document/document.h"
#include "pdf/objects/containers.h"
#include "scratch_file.h"

namespace {
struct SilentVisitor : GOVisitor
{
    void Begin(const GOElement &, const GOProcessingContext &) override {}
    void Failed(const GException &) override {}
};
} // namespace

// Gives every input of the function the value 0.3. Domain holds two numbers for each input, so {0,
// 1} has size 2 and makes one input.
static void evaluate(const GAObject &object)
{
    if (const auto function = GOFunction::Read(object); function && object.GetType() >= GAType::Dict)
        function->Evaluate(std::vector(GetNumbers(GADict(object).Get(kNameDomain)).size() / 2, 0.3));
}

// The bytes are taken as operators, as a calculator program, and as a file with contents, functions and images.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char *data, std::size_t size)
{
    static const ScratchFile file(".pdf");
    GLimits::Set({.decodedStream = 1 << 20, .imageData = 1 << 22});
    const std::string text(reinterpret_cast<const char *>(data), size);
    SilentVisitor visitor;
    visitor.Attempt([&] {
        GOObjectFactory factory(GADoc::InitNew());
        GOResourceManager resources(factory, GADict());
        GenerateContent(ReadContent(text, resources), resources);
        const GADict calculator{{kNameFunctionType, 4}, {kNameDomain, GAArray::Of({0, 1})}, {kNameRange, GAArray::Of({0, 1})}};
        // The PDF format wants a calculator program to stand in braces.
        evaluate(GAStream(factory.GetDocument(), calculator, GBytes("{" + text + "}")));
    });
    visitor.Attempt([&] {
        GODocument document(file.Write(text));
        GOObjectFactory factory(document.GetGADoc());
        // Object 0 is never in use in a PDF, so the numbers run from 1 to 19. Each object gets two
        // Attempts, as it may be a function, an image or neither.
        for (std::uint32_t number = 1; number < 20; ++number) {
            visitor.Attempt([&] { evaluate(document.GetGADoc().GetObject(number)); });
            visitor.Attempt([&] { NewSampleStream(GAStream(document.GetGADoc().GetObject(number)), factory)->ReadAll(1 << 22); });
        }
        GOPage page = document.GetPage(0);
        ProcessPage(page, factory, visitor);
        StorePageContent(page, factory, ReadPageContent(page, factory));
    });
    return 0;
}
