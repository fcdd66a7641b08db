// Objects of a file as text, changed and saved.

#include "pdf/document/document.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/syntax.h"
#include "pdf/objects/xref.h"
#include "pdf/probe/command.h"

#include <algorithm>
#include <iostream>

// Takes the next word as the path, so it has to be called before a command takes its other words.
// The default name fits the commands whose usage says FILE; save and edit pass "IN".
static GADoc open(GProbeArguments &arguments, const char *name = "FILE")
{
    return GADoc(arguments.TakePath(name), arguments.GetPassword());
}

static void print(const GAObject &object)
{
    std::string text;
    // For a stream only the dictionary is printed, written with the size of the data as stored.
    // The data may be binary and has its own command, "stream".
    if (object.GetType() == GAType::Stream)
        GAFileSyntax().WriteStreamDict(GAStream(object), GAStream(object).GetStoredData().Size(), {}, text);
    else
        GAFileSyntax().Write(object, {}, text);
    // Line ends inside strings are written as "\r" and stay.
    std::ranges::replace(text, '\r', '\n');
    std::cout << text << "\n";
}

static void showXRef(const GADoc &document)
{
    // Object 0 heads the list of free objects in a PDF file, so the count starts at 1. Numbers
    // without an entry are left out.
    for (std::uint32_t number = 1; number <= document.GetMaxObjectNumber(); ++number)
        if (const auto entry = document.GetXRefEntry(number)) {
            // For a compressed entry the offset is not a place in the file but the number of the
            // object stream that holds the object. Such an entry prints as "12 0 in 7 as 3", the
            // fourth object inside stream 7, and an ordinary one as "12 0 at 4096".
            const bool isPacked = entry->kind == GAXRefEntry::Compressed;
            std::cout << number << " " << entry->generation << (isPacked ? " in " : " at ") << entry->offset;
            std::cout << (isPacked ? " as " + std::to_string(entry->index) : "") << "\n";
        }
}

static void runShow(GProbeArguments &arguments)
{
    GADoc document = open(arguments);
    // Without a second word the trailer is shown. A word that matches none of the names below is
    // read as an object number.
    const std::string what = arguments.TakeOr("trailer");
    if (what == "trailer") {
        print(document.GetTrailer());
    } else if (what == "xref") {
        showXRef(document);
    } else if (what == "notes") {
        for (const GMessageText &note : document.GetRepairNotes())
            std::cout << note.ToString() << "\n";
    } else if (what == "pages") {
        // Page numbers and labels need the page level, so the object document already opened is
        // wrapped instead of reading the file again.
        GODocument pages(document);
        for (int i = 0; i < pages.GetPageCount(); ++i)
            std::cout << i + 1 << "\t" << pages.GetPage(i).GetDictionary().GetObjectNumber() << " 0 R\t"
                      << pages.GetPageLabel(i).GetText() << "\n";
    } else {
        print(document.GetObject(static_cast<std::uint32_t>(std::atoi(what.c_str()))));
    }
}

static void runStream(GProbeArguments &arguments)
{
    const GADoc document = open(arguments);
    const GAStream stream(document.GetObject(arguments.TakeNumber("N")));
    // "raw" writes the bytes as the file stores them, with filters still applied and no line end
    // added, so the output can be redirected and compared byte by byte.
    if (arguments.TakeOr() == "raw")
        std::cout << stream.GetStoredData().View();
    else
        Print(*stream.GetDecodedStream());
}

static void runSave(GProbeArguments &arguments)
{
    GADoc document = open(arguments, "IN");
    GADocSaveParams params{.path = arguments.TakePath("OUT")};
    // The loop takes every word that is left, so OUT must be taken before it. The KEY=VALUE
    // settings are held apart from these words and are read afterwards.
    while (!arguments.IsEmpty()) {
        const std::string &option = arguments.Take("");
        if (option == "merge")
            params.mergeDuplicates = true;
        else if (option == "incremental")
            params.incremental = true;
        else if (option == "linearized")
            params.linearized = true;
        else if (option == "decrypt")
            params.removeEncryption = true;
        else
            throw GProbeException("unknown option \"" + option + "\"");
    }
    // Has tells an empty password from an absent one: "user=" sets an empty password, while
    // leaving the word out keeps the parameter unset.
    if (arguments.Has("user"))
        params.userPassword = arguments.GetValue("user");
    if (arguments.Has("owner"))
        params.ownerPassword = arguments.GetValue("owner");
    using Settings = GAEncryptionSettings;
    const Settings settings{
        Settings::Algorithm(arguments.GetNumber("algorithm", 0)), Settings::Printing(arguments.GetNumber("printing", 0)),
        Settings::Changes(arguments.GetNumber("changes", 0)), Settings::Copying(arguments.GetNumber("copying", 0)),
        Settings::Metadata(arguments.GetNumber("metadata", 0))};
    // Settings not named count as 0. If the result equals the default settings, the parameter
    // stays as it was and the save gets no request for new encryption.
    if (settings != GAEncryptionSettings())
        params.encryption = settings;
    document.Save(params);
}

// Reads one line such as "put 5 /Rotate 90": the keyword, the object number 5, the key and, for
// put, the value. All come from one parser that moves forward, so each part must be read in this
// order.
static void editEntry(const GADoc &document, const std::string &line)
{
    GAParser words(line);
    const bool puts = words.TakeKeyword("put");
    if (!puts && !words.TakeKeyword("remove"))
        throw GProbeException("unknown edit: " + line);
    GADict dict(document.GetObject(static_cast<std::uint32_t>(words.ParseObject().GetInteger())));
    const GNameAtom key = words.ParseObject().GetName();
    // Removing is putting the null object, since PDF treats an entry whose value is null as
    // absent.
    dict.Put(key, puts ? words.ParseObject() : GAObject());
}

static void runEdit(GProbeArguments &arguments)
{
    GADoc document = open(arguments, "IN");
    const GPathName out = arguments.TakePath("OUT");
    // Each line acts on the document left by the lines before it, and the file is saved once after
    // the last. A line that throws therefore ends the command without an output.
    for (std::string line; std::getline(std::cin, line);) {
        // The three words must fill the whole line. "undo" with a blank after it goes to editEntry
        // and is refused there as an unknown edit.
        if (line == "group")
            document.GetUndoList().BeginGroup();
        else if (line == "undo")
            document.GetUndoList().Undo();
        else if (line == "redo")
            document.GetUndoList().Redo();
        else if (!line.empty())
            editEntry(document, line);
    }
    document.Save({.path = out, .incremental = arguments.TakeOr() == "incremental"});
}

std::span<const GProbeCommand> GetObjectCommands()
{
    static const GProbeCommand commands[] = {
        {"show", "FILE [trailer|xref|notes|pages|N]", runShow},
        {"stream", "FILE N [raw]", runStream},
        {"edit", "IN OUT [incremental] < put N /Key VALUE | remove N /Key | group | undo | redo", runEdit},
        {"save",
         "IN OUT [merge] [incremental] [linearized] [decrypt] [user=...] [owner=...] "
         "[algorithm=1|2|3] [printing=N] [changes=N] [copying=N] [metadata=N]",
         runSave},
    };
    return commands;
}
