#include "preflight/protocol/line_protocol.h"

#include <csignal>
#include <istream>
#include <ostream>

using namespace Qt::StringLiterals;

namespace preflight {

static constexpr QLatin1StringView packetKey("CommandPacketSize");

static QString errorAnswer(int code, const QString &text)
{
    return u"Error:%1:%2"_s.arg(QString::number(code), text);
}

static QByteArray oneLine(QString text)
{
    return text.replace(u'\n', u' ').replace(u'\r', u' ').toUtf8() + '\n';
}

LineProtocol::LineProtocol(std::istream &input, std::ostream &output) : m_input(input), m_output(output)
{
    // When its output has been closed, the helper must live on to the end of its input and remove its folder.
    std::signal(SIGPIPE, SIG_IGN);
    addCommand(u"Exit"_s, [this] { m_isQuitting = true; });
    addCommand(u"ResetParams"_s, [this] { m_parameters.clear(); });
    addListCommand(u"ListParams"_s, [this] {
        for (const auto &[key, value] : m_parameters.all().asKeyValueRange())
            writeLine(key + u'=' + value);
    });
}

void LineProtocol::addCommand(const QString &word, Command command)
{
    m_commands.insert(word, std::move(command));
}

void LineProtocol::addListCommand(const QString &word, Command command)
{
    addCommand(word, [this, word, command = std::move(command)] {
        writeLine(word + "=Data"_L1);
        command();
    });
}

bool LineProtocol::startUp(const Command &work)
{
    return answer(u"Startup"_s, work);
}

void LineProtocol::run()
{
    constexpr int mostEmptyLines = 100;
    int emptyLines = 0;
    while (!m_isQuitting && emptyLines < mostEmptyLines) {
        std::string line;
        std::getline(m_input, line);
        if (line.ends_with('\r'))
            line.pop_back();
        emptyLines = line.empty() ? emptyLines + 1 : 0;
        handleInputLine(QString::fromStdString(line));
    }
}

void LineProtocol::handleInputLine(const QString &line)
{
    const QString key = line.left(line.indexOf(u'='));
    const bool isParameter = key != line;
    if (isParameter && key == packetKey)
        announcePacket(line.mid(key.size() + 1));
    else if (isParameter)
        storeParameter(key, line.mid(key.size() + 1));
    else if (m_commands.contains(line))
        answer(line, m_commands.value(line));
    else
        writeLine(line + "=Unknown"_L1);
}

void LineProtocol::announcePacket(const QString &count)
{
    constexpr int packetError = -2;
    if (m_packetSize > 0)
        closePacket(errorAnswer(packetError, u"Overlapped packets of commands"_s));
    else if (count.toInt() < 1)
        closePacket(errorAnswer(packetError, u"Invalid integer value"_s));
    else
        m_packetSize = count.toInt();
}

void LineProtocol::storeParameter(const QString &key, const QString &value)
{
    m_parameters.set(key, value);
    if (m_packetSize == 0) {
        writeLine(key + "=Done"_L1);
        return;
    }
    m_heldAnswers.append(key + "=Done"_L1);
    if (m_heldAnswers.size() == m_packetSize)
        closePacket(u"Done"_s);
}

void LineProtocol::closePacket(const QString &answer)
{
    QByteArray lines;
    for (const QString &held : std::exchange(m_heldAnswers, {}))
        lines += oneLine(held);
    lines += oneLine(packetKey + u'=' + answer);
    m_output << lines.toStdString() << std::flush;
    m_packetSize = 0;
}

bool LineProtocol::answer(const QString &word, const Command &command)
{
    try {
        command();
        writeLine(word + "=Done"_L1);
        return true;
    } catch (const CommandError &error) {
        writeLine(word + u'=' + errorAnswer(error.code, error.text));
        return false;
    }
}

void LineProtocol::writeLine(const QString &text)
{
    m_output << oneLine(text).toStdString() << std::flush;
}

void LineProtocol::writeMessage(const QString &actionId, int occurrences, const QString &text)
{
    writeLine(u"Message=%1:%2:%3"_s.arg(actionId, QString::number(occurrences), text));
}

void LineProtocol::writeStatistics(int warnings, int errors, int fixes)
{
    writeLine(u"Warnings=%1"_s.arg(warnings));
    writeLine(u"Errors=%1"_s.arg(errors));
    writeLine(u"Fixes=%1"_s.arg(fixes));
}

} // namespace preflight
