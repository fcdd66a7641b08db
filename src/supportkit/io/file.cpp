/*
 * Gives scripts text files, both as an object that is opened and closed and as functions on paths.
 * Opening for reading decodes the whole content into m_text, and the reading methods then just
 * move m_position through it; each write is encoded and flushed to m_file at once. A failed write
 * is remembered in m_isComplete until close reports it. The functions on paths turn to the
 * environment's jobs to remove, move or copy, and consult Leftovers about files that are still
 * waiting to be removed.
 */
#include "supportkit/io/file.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "platform/file_replacement.h"
#include "platform/files.h"
#include "platform/folder_handle.h"
#include "supportkit/base/whole_file.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/io/text_coding.h"

#include <QDir>
#include <QFileInfo>

#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using ZECore::KnownMounts;

ScriptFile::ScriptFile(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, const QString &encoding)
    : FrameworkObject(std::move(environment)), m_path(path), m_encoding(encoding)
{
}

std::unique_ptr<FrameworkObject> ScriptFile::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                    const QVariantList &arguments)
{
    if (arguments.isEmpty() || arguments.size() > 2)
        return nullptr;
    // Without a second argument, value(1) is an invalid variant and the encoding becomes an empty
    // text.
    return std::make_unique<ScriptFile>(environment, arguments[0].toString(), arguments.value(1).toString());
}

bool ScriptFile::open(const QString &mode)
{
    // Ends what was open before: m_text is emptied and m_isComplete is true again, so an earlier
    // failure doesn't count against the new use.
    close();
    const QString kind = mode.toLower();
    if (kind != "r"_L1 && !KnownMounts::canReceive(m_path))
        return false;
    if (kind == "w"_L1)
        return platform::openForWriting(m_file, m_path, QIODevice::WriteOnly);
    if (kind == "a"_L1)
        return platform::openForWriting(m_file, m_path, QIODevice::WriteOnly | QIODevice::Append);
    // A mode other than r, w and a gets no content either, and open returns false.
    const std::optional<QByteArray> content = kind == "r"_L1 ? readWholeFile(m_path, *environment()) : std::nullopt;
    if (!content)
        return false;
    m_text = decodeText(*content, m_encoding);
    m_lineEnd = m_text.contains(u'\n') ? u'\n' : u'\r';
    m_position = 0;
    return true;
}

QVariant ScriptFile::readLine()
{
    // Null rather than an empty text, because an empty line is a valid result.
    if (m_position >= m_text.size())
        return QVariant::fromValue(nullptr);
    const qsizetype found = m_text.indexOf(m_lineEnd, m_position);
    const qsizetype end = found < 0 ? m_text.size() : found;
    QString line = m_text.mid(m_position, end - m_position);
    // Steps over the line end, so "a\n" gives "a" and then null, with no empty line between.
    // Behind a last line without an end, the position is one more than the size, which the check
    // at the top allows for.
    m_position = end + 1;
    // Where line feeds part the lines, a carriage return before one is still there: "a\r\nb" gives
    // "a" and "b".
    if (line.endsWith(u'\r'))
        line.chop(1);
    return line;
}

QString ScriptFile::readLines()
{
    constexpr qsizetype usualSize = 64 * 1024;
    // Looks for the first line end that is at least 64 * 1024 characters ahead, so that no line is
    // cut; a block may therefore be longer. When less is left, or no line end follows, it takes
    // all the rest.
    const qsizetype found = m_text.indexOf(m_lineEnd, std::min(m_position + usualSize, m_text.size()));
    const qsizetype begin = std::exchange(m_position, found < 0 ? m_text.size() : found + 1);
    return m_text.mid(begin, m_position - begin);
}

QString ScriptFile::read()
{
    const QString rest = m_text.mid(m_position);
    m_position = m_text.size();
    return rest;
}

bool ScriptFile::write(const QString &text)
{
    // The last argument tells whether the text stands at the very start of the file.
    const auto bytes = encodeText(text, m_encoding, m_file.pos() == 0);
    if (!bytes)
        environment()->throwException(u"Unknown encoding '%1'"_s.arg(m_encoding));
    // The script may send the file, or hand it to a program, before it closes it.
    const bool isWritten = bytes && m_file.isWritable() && m_file.write(*bytes) == bytes->size() && m_file.flush();
    m_isComplete = m_isComplete && isWritten;
    return isWritten;
}

bool ScriptFile::close()
{
    m_text.clear();
    // What the text was made from may be removed with the next step.
    if (m_file.isWritable() && !platform::flushFile(m_file.handle()))
        m_isComplete = false;
    // Has to follow the flush, which needs the handle of the open file.
    m_file.close();
    // Returns the outcome and resets it, so closing once more gives true.
    return std::exchange(m_isComplete, true);
}

// What has gone on and can't be removed yet, since its share is away for instance. A timer would take it again at each tick.
static bool isLeftover(const QString &path)
{
    return ZECore::Leftovers::instance().contains(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
}

bool FileFunctions::exists(const QString &path) const
{
    // isFile follows symbolic links, so a link that leads nowhere doesn't exist here, though
    // remove can see the link itself.
    return QFileInfo(path).isFile() && !isLeftover(path);
}

bool FileFunctions::remove(const QString &path) const
{
    // The check and the unlinking both go by the descriptor of the folder and the name in it, so
    // they act in the same folder even if a part of the path is renamed in between.
    const platform::ItemPlace item(path);
    struct stat status;
    // To exists(), a file on a share that has just not answered is missing. Then nobody would bring it back when the call fails.
    const bool isThere = ::fstatat(item.folder.number(), item.name, &status, AT_SYMLINK_NOFOLLOW) == 0;
    // As links aren't followed, a link to a folder passes this check and only the link is removed.
    if (!isThere || S_ISDIR(status.st_mode))
        return false;
    // A leftover is unlinked right here, without asking the jobs. For other files their answer
    // counts, and an empty one leaves the removal to unlinkat.
    const std::optional<bool> isRemoved = isLeftover(path) ? std::nullopt : environment()->jobs().removeFile(path);
    return isRemoved ? *isRemoved : ::unlinkat(item.folder.number(), item.name, 0) == 0;
}

bool FileFunctions::move(const QString &from, const QString &to) const
{
    // Turns a leftover away before the jobs see it, in line with exists, which reports it as
    // missing.
    return !isLeftover(from) && environment()->jobs().moveFile(from, to);
}

bool FileFunctions::copy(const QString &from, const QString &to) const
{
    return !isLeftover(from) && environment()->jobs().copyFile(from, to);
}

// For a file that seems to be missing. While its share is away, a script would take it for an empty one.
static void expectAnswer(const QString &path, BaseFrameworkEnvironment &environment)
{
    // The answer may be yes, no or none, and just the last raises the exception. A file that is
    // known to be missing lets the caller go on, so size returns 0.
    if (!ZECore::FileHandler::exists(path).has_value())
        environment.throwException(u"File '%1' can't be read"_s.arg(path));
}

double FileFunctions::size(const QString &path) const
{
    const QFileInfo file(path);
    if (!file.exists())
        expectAnswer(path, *environment());
    // A double holds whole numbers exactly up to 2^53, while an int would end at 2 GiB.
    return double(file.size());
}

QString FileFunctions::read(const QString &path, const QString &encoding) const
{
    const std::optional<QByteArray> content = readWholeFile(path, *environment());
    if (!content)
        expectAnswer(path, *environment());
    return decodeText(content.value_or(QByteArray()), encoding);
}

bool FileFunctions::write(const QString &path, const QString &text, const QString &encoding) const
{
    const auto bytes = encodeText(text, encoding, true);
    // Stops at the first failure, so the file stays as it was when the text can't be encoded or
    // the place can't receive it.
    return bytes && KnownMounts::canReceive(path) && platform::replaceFile(path, *bytes);
}
