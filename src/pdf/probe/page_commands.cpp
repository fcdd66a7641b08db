// Pages, information, labels and layers.

#include "pdf/document/document.h"
#include "pdf/document/page_copy.h"
#include "pdf/probe/command.h"

#include <iostream>

static void runPage(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("IN"), arguments.GetPassword());
    const GPathName out = arguments.TakePath("OUT");
    const std::string action = arguments.Take("ACTION");
    // N counts from 1 and the document from 0, so page 1 is index 0. For "insert" the new page
    // gets this index.
    const int index = arguments.TakeNumber("N") - 1;
    // The words after N depend on the action, so each branch takes its own. An unknown action
    // throws here, before the save, and leaves no output.
    if (action == "delete")
        document.DeletePage(index);
    else if (action == "rotate")
        document.GetPage(index).SetRotate(arguments.TakeNumber("DEGREES"));
    else if (action == "box")
        document.GetPage(index).SetBox(static_cast<GOBox>(arguments.TakeNumber("BOX")), arguments.TakeRect());
    else if (action == "insert")
        document.InsertPage(index, arguments.TakeRect());
    else
        throw GProbeException("unknown action \"" + action + "\"");
    document.Save({.path = out});
}

// The words are taken in the order of the usage text, which is why the two documents and their
// numbers alternate. FIRST=3 with COUNT=2 copies the pages of index 2 and 3.
static void runCopy(GProbeArguments &arguments)
{
    GODocument source(arguments.TakePath("IN"), arguments.GetPassword());
    const int first = arguments.TakeNumber("FIRST") - 1;
    const int count = arguments.TakeNumber("COUNT");
    // The password on the command line is for the source alone; the target is opened without one.
    GODocument target{arguments.TakePath("INTO")};
    // AT is the place the first copied page will have. For a target of 10 pages, AT=1 puts the
    // pages in front and AT=11 gives index 10, which appends them.
    const int index = arguments.TakeNumber("AT") - 1;
    CopyPages(source, first, count, target, index);
    target.Save({.path = arguments.TakePath("OUT"), .mergeDuplicates = true});
}

static void runInfo(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    // The values are set before anything is printed, so the listing shows them as changed. Without
    // an OUT they appear in the listing but no file is written.
    for (const auto &[key, text] : arguments.GetValues())
        document.SetDocInfo(GNameAtom(key), text);
    if (!arguments.IsEmpty())
        document.Save({.path = arguments.TakePath("OUT")});
    const GAVersion version = document.GetGADoc().GetVersion();
    // The stream keeps std::hex until told otherwise, so std::dec must follow the permissions or
    // the later numbers would be printed in hexadecimal too.
    std::cout << "Version\t" << version.major << "." << version.minor << "\nPages\t" << document.GetPageCount()
              << "\nPermissions\t" << std::hex << document.GetGADoc().GetPermissions() << std::dec << "\nEncryption\t"
              << static_cast<int>(document.GetGADoc().GetEncryptionKind()) << "\nRepaired\t" << document.GetGADoc().IsRepaired()
              << "\n";
    for (const GNameAtom key :
         {kNameTitle, kNameAuthor, kNameSubject, kNameKeywords, kNameCreator, kNameProducer, kNameCreationDate, kNameModDate})
        if (const std::string text = document.GetDocInfo(key); !text.empty())
            std::cout << key.GetText() << "\t" << text << "\n";
}

// Reads STYLE:NUMBER:PREFIX, whose style is one of D, R, r, A and a. Any other text is a label without a number.
static GOPageLabel parseLabel(const std::string &text)
{
    // A letter's position is the numeric value of its style, so D is 1 and R is 2. The "-" only
    // fills position 0, and the order must match the enum GOPageLabel::Style.
    constexpr std::string_view styles = "-DRrAa";
    const std::size_t style = text.size() > 1 && text[1] == ':' ? styles.find(text[0]) : styles.npos;
    if (style == styles.npos)
        return {GOPageLabel::None, text};
    // The search starts behind the first colon. For "D:5:A-" it finds the colon at 3, which gives
    // the prefix "A-", and atoi reads 5 from "5:A-" and stops at the colon. "D:5" has no second
    // colon and gets an empty prefix. "Cover" has no colon at position 1 and is already returned
    // above as plain text.
    const std::size_t prefix = text.find(':', 2);
    return {GOPageLabel::Style(style), prefix == text.npos ? "" : text.substr(prefix + 1), std::atoi(text.c_str() + 2)};
}

static void runLabels(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    for (const auto &[page, text] : arguments.GetValues())
        document.SetPageLabel(document.GetPage(std::atoi(page.c_str()) - 1).GetIndex(), parseLabel(text));
    if (!arguments.IsEmpty())
        document.Save({.path = arguments.TakePath("OUT")});
    // A document without labels prints its plain page numbers, counted from 1.
    for (int i = 0; i < document.GetPageCount(); ++i)
        std::cout << (document.HasPageLabels() ? document.GetPageLabel(i).GetText() : std::to_string(i + 1)) << "\n";
}

// Walks the tree depth first. A node with neither a label nor a group prints no line, but its
// children are still indented by two more blanks. A group's name takes precedence over a label,
// and a label gets a colon to tell it from a layer.
static void printOrder(const GOOCOrderNode &node, const std::string &indent)
{
    if (!node.label.empty() || node.group)
        std::cout << indent << (node.group ? node.group->GetName() : node.label + ":") << "\n";
    for (const GOOCOrderNode &child : node.children)
        printOrder(child, indent + "  ");
}

// "NAME=on" and "NAME=off" change a layer.
static void runLayers(GProbeArguments &arguments)
{
    GODocument document(arguments.TakePath("FILE"), arguments.GetPassword());
    const auto layers = GOOCProperties::Find(document.GetGADoc());
    // Without layers there is nothing to list or change, and the command ends without writing an
    // output.
    if (!layers)
        return;
    GOOCConfig config = layers->GetDefaultConfig();
    std::vector<std::pair<GOOCGroup, bool>> changes;
    // The loop goes over the layers and not over the arguments, so all layers sharing a name
    // change together. Any value other than "on" switches the layer off.
    for (const GOOCGroup &group : layers->GetGroups())
        if (arguments.Has(group.GetName()))
            changes.emplace_back(group, arguments.GetValue(group.GetName()) == "on");
    config.SetGroupStates(changes);
    // The states are worked out from the configuration after the changes, so the listing shows the
    // new ones. Built earlier, this object could still hold the old states.
    const GOOCStates states(config);
    for (const GOOCGroup &group : layers->GetGroups())
        std::cout << (states.IsOn(group) ? "on\t" : "off\t") << group.GetName() << "\n";
    printOrder(config.ReadOrderTree(), "");
    if (!arguments.IsEmpty())
        document.Save({.path = arguments.TakePath("OUT")});
}

std::span<const GProbeCommand> GetPageCommands()
{
    static const GProbeCommand commands[] = {
        {"page", "IN OUT delete N | rotate N DEGREES | box N 1..5 X0 Y0 X1 Y1 | insert N X0 Y0 X1 Y1", runPage},
        {"copy", "IN FIRST COUNT INTO AT OUT", runCopy},
        {"info", "FILE [OUT KEY=VALUE...]", runInfo},
        {"labels", "FILE [OUT N=D|R|r|A|a:NUMBER[:PREFIX]|TEXT...]", runLabels},
        {"layers", "FILE [OUT NAME=on|off...]", runLayers},
    };
    return commands;
}
