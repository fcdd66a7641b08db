// Makes the engine checkable from a shell.

#include "foundation/errors/limits.h"
#include "pdf/probe/command.h"

#include <algorithm>
#include <csignal>
#include <iostream>
#include <variant>

// Joins the tables of all families into one list. Its order is the order of the help text, and if
// two commands had the same name, the search in run would find the first.
static std::vector<GProbeCommand> getCommands()
{
    std::vector<GProbeCommand> all;
    for (const auto family : {GetFoundationCommands(), GetObjectCommands(), GetPageCommands(), GetInteractiveCommands(),
                              GetFontCommands(), GetContentCommands()})
        all.insert(all.end(), family.begin(), family.end());
    return all;
}

// Changes one limit of a copy and then sets the copy as a whole, so an unknown name throws before
// anything takes effect. Repeated options add up, because each call starts from the limits now in
// force.
static void setLimit(const std::string &setting)
{
    GLimits limits = GLimits::Get();
    const std::size_t equals = setting.find('=');
    const std::string name = setting.substr(0, equals);
    // "nesting=20" gives the name "nesting" and the value 20. Without an equals sign find returns
    // npos, so the whole text is the name and the value is 0.
    const long long value = equals == setting.npos ? 0 : std::atoll(setting.c_str() + equals + 1);
    // The pointers lead into the local copy above. The limits have integer types of different
    // widths, so each pointer keeps its own type and the visitor casts the value to it.
    const std::map<std::string, std::variant<int *, std::uint32_t *, std::uint64_t *>> members = {
        {"nesting", &limits.nesting},         {"objectNumber", &limits.objectNumber}, {"decodedStream", &limits.decodedStream},
        {"imageData", &limits.imageData},     {"filters", &limits.filters},           {"revisions", &limits.revisions},
        {"scriptSteps", &limits.scriptSteps}, {"scriptMemory", &limits.scriptMemory}, {"labelLength", &limits.labelLength}};
    if (members.contains(name))
        std::visit([value]<class Number>(Number *member) { *member = static_cast<Number>(value); }, members.at(name));
    else
        throw GProbeException("unknown limit \"" + name + "\"");
    GLimits::Set(limits);
}

static void run(std::vector<std::string> words)
{
    std::string password;
    // Options stand in pairs before the command, and two words are dropped per round: "--password
    // x show a.pdf" leaves "show a.pdf". The size test guarantees that words[1] exists, so a lone
    // "--limit" is not read as an option but fails below as an unknown command. Limits are thus
    // set before the command opens its file.
    for (; words.size() > 1 && words[0].starts_with("--"); words.erase(words.begin(), words.begin() + 2)) {
        if (words[0] == "--limit")
            setLimit(words[1]);
        else if (words[0] == "--password")
            password = words[1];
        else
            throw GProbeException("unknown option \"" + words[0] + "\"");
    }
    const std::vector<GProbeCommand> commands = getCommands();
    // No words and an unknown word both lead to the help text. Only the unknown word then throws
    // and so makes the program exit with 1.
    const auto command = words.empty() ? commands.end() : std::ranges::find(commands, words[0], &GProbeCommand::name);
    if (command == commands.end()) {
        std::cout << "pdfprobe [--password WORD] [--limit NAME=N] COMMAND\n";
        for (const GProbeCommand &known : commands)
            std::cout << "  " << known.name << " " << known.arguments << "\n";
        if (!words.empty())
            throw GProbeException("unknown command \"" + words[0] + "\"");
        return;
    }
    // The command's own name is left out. The arguments are built on a span over words, so words
    // has to stay unchanged while the command runs.
    GProbeArguments arguments(std::span<const std::string>(words).subspan(1), password);
    command->run(arguments);
}

int main(int argc, char **argv)
{
    // Writing beyond the system's limit for file sizes must fail with an error, so that the output can be removed.
    std::signal(SIGXFSZ, SIG_IGN);
    try {
        run(std::vector<std::string>(argv + 1, argv + argc));
        return 0;
    } catch (const GException &error) {
        std::cerr << error.GetCode() << ": " << error.GetFullDescription() << "\n";
    } catch (const std::exception &error) {
        std::cerr << error.what() << "\n";
    }
    // Every caught failure ends here with its text on the error stream, so the standard output
    // holds only what the command itself printed.
    return 1;
}
