#pragma once

#include <QMap>
#include <QString>
#include <QStringList>

#include <functional>
#include <iosfwd>

namespace preflight {

// Thrown by a command that fails. It becomes the line "<command>=Error:<code>:<text>".
struct CommandError
{
    int code = 0;
    QString text;
};

// What the element has said about the job: keys and values, kept until "ResetParams".
class Parameters
{
public:
    void set(const QString &key, const QString &value) { m_values.insert(key, value); }
    void clear() { m_values.clear(); }
    const QMap<QString, QString> &all() const { return m_values; }

    // A missing key is kept as empty from then on.
    QString text(const QString &key) { return m_values[key]; }

    // Zero when the key is missing or is no number.
    int number(const QString &key) const { return m_values.value(key).toInt(); }

    // True only for "True".
    bool flag(const QString &key) const { return m_values.value(key) == u"True"; }

    // What the table gives for the key's value, or `otherwise` when the value is not in it.
    template<class Result>
    Result choice(const QString &key, const QMap<QString, Result> &table, const Result &otherwise) const
    {
        return table.value(m_values.value(key), otherwise);
    }

private:
    QMap<QString, QString> m_values;
};

// A helper program's side of the conversation with the preflight element, in lines of UTF-8. One thread uses it.
//
// A line "key=value" stores a parameter, and a line without "=" is a command. Each gets exactly one closing answer:
// "<key>=Done", "<key>=Error:<code>:<text>" or "<key>=Unknown". "CommandPacketSize=N" holds back the answers to the next N
// parameters, so that a whole job's settings take one exchange. docs/outside-applications.md shows a session.
class LineProtocol
{
public:
    // A command that returns has succeeded; one that fails throws CommandError.
    using Command = std::function<void()>;

    // "Exit", "ResetParams" and "ListParams" are known from the start.
    LineProtocol(std::istream &input, std::ostream &output);

    void addCommand(const QString &word, Command command);

    // Adds a command whose answer begins with "<command>=Data", and which then calls writeLine() for each item.
    void addListCommand(const QString &word, Command command);

    // Runs the helper's start-up and answers for it as if it were the command "Startup". False when it has failed.
    bool startUp(const Command &work);

    // Serves the input until "Exit", or until 100 empty lines have come in a row, as they do at the end of the input.
    void run();

    // Line breaks in the text become blanks, so that no name from outside can forge an answer.
    void writeLine(const QString &text);

    // One item of "ListErrors", "ListWarnings" or "ListFixes".
    void writeMessage(const QString &actionId, int occurrences, const QString &text);

    // The three items of "GetStats".
    void writeStatistics(int warnings, int errors, int fixes);

    Parameters &parameters() { return m_parameters; }

private:
    void handleInputLine(const QString &line);
    void announcePacket(const QString &count);
    void storeParameter(const QString &key, const QString &value);
    void closePacket(const QString &answer);
    bool answer(const QString &word, const Command &command);

    std::istream &m_input;
    std::ostream &m_output;
    QMap<QString, Command> m_commands;
    Parameters m_parameters;
    // Zero while no packet is open.
    int m_packetSize = 0;
    QStringList m_heldAnswers;
    bool m_isQuitting = false;
};

} // namespace preflight
