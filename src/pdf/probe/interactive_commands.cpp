// Outline, annotations, form fields and signatures.

#include "pdf/document/document.h"
#include "pdf/document/errors.h"
#include "pdf/objects/containers.h"
#include "pdf/probe/command.h"

#include <algorithm>
#include <iostream>

// Saves when an output is named. Throws for a change without one, and for an unknown change.
static void saveChanges(GODocument &document, GProbeArguments &arguments, std::initializer_list<std::string_view> known)
{
    // Every key is checked, even in a call that only lists, so a misspelled change is reported
    // instead of being passed over. The callers have changed the document in memory by now, but
    // the throw comes before the save, so no output is written.
    for (const auto &[key, value] : arguments.GetValues())
        if (std::ranges::count(known, key) == 0)
            throw GProbeException("unknown change \"" + key + "\"");
    // Either a leftover word or a change leads to a save. An OUT without changes therefore still
    // writes the document out, while a plain listing writes nothing.
    if (!arguments.IsEmpty() || !arguments.GetValues().empty())
        document.Save({.path = arguments.TakePath("OUT")});
}

// Reads the outline anew at each call, so a caller sees the changes it has made so far. A document
// without an outline gives an empty list and does not get one created by being listed.
static std::vector<GOBookmark> listBookmarks(const GODocument &document)
{
    const auto root = document.GetOutline();
    return root ? root->GetDescendants() : std::vector<GOBookmark>();
}

// The changes are applied in the fixed order add, remove, open, close, whatever their order on the
// command line. As each search reads the outline again, "add=X close=X" closes the item that was
// just added. The titles printed at the end show the state after all changes.
static void runOutline(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    // Where several items share a title, the first one in the order of the listing is taken. A
    // title that is not found ends the command before anything is saved.
    const auto find = [&](const std::string &key) {
        for (const GOBookmark &item : listBookmarks(document))
            if (item.GetTitle() == arguments.GetValue(key))
                return item;
        throw GProbeException("no outline item \"" + arguments.GetValue(key) + "\"");
    };
    if (arguments.Has("add")) {
        // The parent is settled before the append, so an unknown "under" throws while the outline
        // is still unchanged. Without "under" the new item goes directly beneath the root, which
        // is created if the document has none.
        GOBookmark parent = arguments.Has("under") ? find("under") : document.GetOrCreateOutline();
        parent.AppendChild(GOBookmark(document.GetGADoc(), arguments.GetValue("add")));
    }
    if (arguments.Has("remove"))
        find("remove").Detach();
    if (arguments.Has("open"))
        find("open").SetOpen(true);
    if (arguments.Has("close"))
        find("close").SetOpen(false);
    saveChanges(document, arguments, {"add", "under", "remove", "open", "close"});
    for (const GOBookmark &item : listBookmarks(document))
        std::cout << item.GetTitle() << "\n";
}

// The annotations of all pages are gathered once, before any change. Both the search by object
// number and the final listing work on this one list.
static void runAnnots(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    std::vector<GOAnnotation> annotations;
    GAVisitedSet visited;
    for (int i = 0; i < document.GetPageCount(); ++i) {
        const GOPage page = document.GetPage(i);
        // A page dictionary reached under two page numbers, or an annotation array shared by two
        // pages, contributes its annotations once. Without the set they would be listed again for
        // each page.
        if (visited.Enter(page.GetDictionary()) && visited.Enter(page.GetDictionary().Get(kNameAnnots)))
            std::ranges::copy(page.GetAnnotations(), std::back_inserter(annotations));
    }
    const auto find = [&](const std::string &key) {
        // The value is an object number, not a position in the listing: "hide=12" means object 12,
        // which must be one of the annotations gathered above. Comparing by identity keeps two
        // annotations of equal content apart.
        const GAObject object = document.GetGADoc().GetObject(arguments.GetNumber(key, 0));
        for (const GOAnnotation &annotation : annotations)
            if (annotation.GetDictionary().IsSame(object))
                return annotation;
        throw GProbeException("object " + arguments.GetValue(key) + " is no annotation of a page");
    };
    if (arguments.Has("hide"))
        find("hide").UseAlternativeFlags();
    if (arguments.Has("restore"))
        find("restore").RestoreFlags();
    saveChanges(document, arguments, {"hide", "restore"});
    // An annotation without a subtype falls back to a default name, so a damaged entry still gets
    // its line.
    for (const GOAnnotation &annotation : annotations)
        std::cout << FindName(annotation.GetDictionary(), kNameSubtype).value_or(GNameAtom()).GetText() << "\t"
                  << annotation.GetText(kNameContents) << "\n";
}

static void runFields(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    GOInteractiveFormManager form = document.GetFormManager();
    // The condition does part of the work: when "remove" is given, RemoveSignatureField is tried
    // first, and only its false result leads to the general removal below. The test for "remove"
    // has to come first in the condition, or a plain listing would try to remove a field with
    // whatever name an absent value gives.
    if (const std::string name = arguments.GetValue("remove"); arguments.Has("remove") && !RemoveSignatureField(document, name)) {
        const auto field = form.FindField(name);
        if (!field)
            throw GProbeException("no field \"" + name + "\"");
        form.RemoveField(*field);
    }
    saveChanges(document, arguments, {"remove"});
    for (const GOInteractiveFormField &field : form.GetAllFields())
        std::cout << field.GetFullName() << "\n";
}

// Signing saves incrementally, so that the signatures already there stay valid.
static void runSigField(GProbeArguments &arguments)
{
    // Each Take call consumes the next word, so the statements must keep the order of the usage
    // text. Name and page get statements of their own because C++ does not fix the order in which
    // the arguments of one call are evaluated. PAGE counts from 1 in the shell and from 0 in the
    // document.
    GODocument document(arguments.TakePath("IN"), arguments.GetPassword());
    const GPathName out = arguments.TakePath("OUT");
    const std::string name = arguments.Take("NAME");
    const int page = arguments.TakeNumber("PAGE") - 1;
    PrepareSignature(document, name, page, arguments.TakeRect());
    document.Save({.path = out, .incremental = true});
}

static void runSign(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("IN"), arguments.GetPassword());
    const GPathName out = arguments.TakePath("OUT");
    GOSignatureRequest request{.field = arguments.Take("NAME")};
    request.credentials = arguments.TakePath("P12");
    const GBytes password = GBytes::OfFile(arguments.TakePath("PASSFILE"));
    // The password ends at the first line end, so a file holding "secret\r\n" gives "secret". A
    // file without a line end is used whole, as substr cuts a length of npos to what is there.
    request.password = password.View().substr(0, password.View().find_first_of("\r\n"));
    // The request has to be in place before Save, which does the signing as part of writing the
    // file.
    document.SetSigningRequest(request);
    // Without a word the signature is added incrementally. "full" sets neither flag below and so
    // has the whole file rewritten.
    const std::string layout = arguments.TakeOr("incremental");
    // A failed signing is told by the result of Save and not by an exception from it, so the
    // stored error is thrown here to make the command fail.
    if (!document.Save({.path = out, .incremental = layout == "incremental", .linearized = layout == "linearized"}))
        throw *document.GetSigningError();
}

static void runVerify(GProbeArguments &arguments)
{
    // A state's numeric value is the index of its word, so the words must follow the order of the
    // enumerators in GOSignatureState.
    constexpr const char *words[] = {"Missing", "Changed", "Intact", "IntactAndExtended"};
    GODocument document(arguments.TakePath("IN"), arguments.GetPassword());
    // A name without a matching signature field is an answer and not an error: it prints
    // "Missing". The command succeeds for every state, so a script has to read the word and not
    // the exit code.
    const auto field = document.GetFormManager().FindField(arguments.Take("NAME"), kNameSig);
    std::cout << words[static_cast<int>(field ? Verify(document, *field) : GOSignatureState::Missing)] << "\n";
}

std::span<const GProbeCommand> GetInteractiveCommands()
{
    // The array is static because the returned span only refers to it. The second text of each row
    // is what the program's help prints after the name.
    static const GProbeCommand commands[] = {
        {"outline", "FILE [OUT add=TITLE [under=TITLE] | remove=TITLE | open=TITLE | close=TITLE]", runOutline},
        {"annots", "FILE [OUT hide=N | restore=N]", runAnnots},
        {"fields", "FILE [OUT remove=NAME]", runFields},
        {"sigfield", "IN OUT NAME PAGE X0 Y0 X1 Y1", runSigField},
        {"sign", "IN OUT NAME P12 PASSFILE [full|linearized]", runSign},
        {"verify", "IN NAME", runVerify},
    };
    return commands;
}
