// Page contents, functions and images.

#include "foundation/text/number_text.h"
#include "pdf/content/image.h"
#include "pdf/content/page_content.h"
#include "pdf/document/document.h"
#include "pdf/objects/syntax.h"
#include "pdf/probe/command.h"

#include <iostream>

namespace {
// Prints one line for each element, indented by its depth, and the faults on standard error.
class ElementPrinter : public GOVisitor
{
    void Begin(const GOElement &element, const GOProcessingContext &) override
    {
        // The depth grows after it is used: an outermost element has no indent, its child two
        // blanks. End must follow each Begin to bring the depth back.
        std::cout << std::string(2 * depth_++, ' ') << std::visit([](const auto &what) { return Describe(what); }, element.what)
                  << "\n";
    }
    void End(const GOElement &, const GOProcessingContext &) override { --depth_; }
    // Faults go to the other stream, so the listing on standard output keeps its form.
    void Failed(const GException &error) override { std::cerr << error.GetCode() << ": " << error.GetDescription() << "\n"; }

    static std::string Describe(const GOPath &path)
    {
        return "path " + std::to_string(path.path.size()) + (path.stroked ? " stroked" : "") +
               (path.fillRule != GOFillRule::None ? " filled" : "");
    }
    static std::string Describe(const GOText &text)
    {
        std::string line = "text ";
        // Only pieces that hold character codes are shown, each written as a PDF string; the other
        // pieces are passed over.
        for (const auto &piece : text.pieces)
            if (const std::string *codes = std::get_if<std::string>(&piece))
                GAFileSyntax().Write(GAString(*codes), {}, line);
        return line;
    }
    static std::string Describe(const GOPlaced &placed)
    {
        static const std::map<GOResource::Kind, std::string> words = {{GOResource::Shading, "shading"},
                                                                      {GOResource::Image, "image"},
                                                                      {GOResource::Form, "form"},
                                                                      {GOResource::PostScript, "postscript"},
                                                                      {GOResource::XObject, "xobject"}};
        const GAObject &object = placed.resource->object;
        // The object number is added only for an indirect object, as in "image 12"; a direct one
        // has none to show. A kind absent from the table would make at() throw.
        return words.at(placed.resource->kind) + (object.IsIndirect() ? " " + std::to_string(object.GetObjectNumber()) : "");
    }
    static std::string Describe(const GOInlineImage &image) { return "inline image " + std::to_string(image.data.size()); }
    static std::string Describe(const GOMarked &marked) { return "marked " + std::string(marked.tag.GetText()); }
    static std::string Describe(const GOUnknownObject &unknown) { return "unknown " + unknown.text; }

    std::size_t depth_ = 0;
};
} // namespace

static void runContent(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    GOObjectFactory factory(document.GetGADoc());
    // PAGE counts from 1 on the command line, while GetPage counts from 0.
    GOPage page = document.GetPage(arguments.TakeNumber("PAGE") - 1);
    // Without OUT the page is only listed, and the document is not saved.
    if (arguments.IsEmpty()) {
        ElementPrinter printer;
        return ProcessPage(page, factory, printer);
    }
    // Reads the page into elements and stores the content again from them, so OUT shows what
    // survives the round trip. Storing has to come before Save.
    StorePageContent(page, factory, ReadPageContent(page, factory));
    document.Save({.path = arguments.TakePath("OUT")});
}

static void runFunction(GProbeArguments &arguments)
{
    const GADoc document(arguments.TakePath("FILE"), arguments.GetPassword());
    const auto function = GOFunction::Read(document.GetObject(arguments.TakeNumber("N")));
    if (!function)
        throw GProbeException("the object is no function that can be read");
    std::vector<double> inputs;
    // Takes all the words that are left, so N must have been taken before.
    while (!arguments.IsEmpty())
        inputs.push_back(arguments.TakeReal("X"));
    // The exchange yields an empty separator for the first value and a blank from then on, so two
    // results print as "0.5 1" with no blank at either end.
    for (const char *separator = ""; const double value : function->Evaluate(inputs))
        std::cout << std::exchange(separator, " ") << GNumberText::Shortest(value);
    std::cout << "\n";
}

static void runImage(GProbeArguments &arguments)
{
    const GADoc document(arguments.TakePath("FILE"), arguments.GetPassword());
    GOObjectFactory factory(document);
    // The factory is built on the document, and both are locals that outlive the printing. The
    // stream is a temporary that lasts until Print returns.
    Print(*NewSampleStream(GAStream(document.GetObject(arguments.TakeNumber("N"))), factory));
}

std::span<const GProbeCommand> GetContentCommands()
{
    // Static, because the returned span only refers to the array and is used after this function
    // has returned.
    static const GProbeCommand commands[] = {
        {"content", "FILE PAGE [OUT]", runContent},
        {"function", "FILE N X...", runFunction},
        {"image", "FILE N", runImage},
    };
    return commands;
}
