#include "preflight/protocol/icc_profiles.h"

#include "preflight/protocol/job_settings.h"

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <QStringDecoder>
#include <QtEndian>

#include <optional>

using namespace Qt::StringLiterals;

namespace preflight {

namespace {

constexpr qint64 signatureSize = 4;
constexpr qint64 longestDescription = 256;

QByteArray bytesAt(QFile &file, qint64 position, qint64 count)
{
    return file.seek(position) ? file.read(count) : QByteArray();
}

// Zero beyond the end of the file.
qint64 numberAt(QFile &file, qint64 position)
{
    const QByteArray bytes = bytesAt(file, position, sizeof(quint32));
    return bytes.size() == sizeof(quint32) ? qFromBigEndian<quint32>(bytes.constData()) : 0;
}

// Zero when there is none. An entry of the tag table is signature, position and size.
qint64 findDescriptionTag(QFile &file)
{
    constexpr qint64 tagCountPosition = 128;
    constexpr qint64 entrySize = 12;
    constexpr qint64 positionOffset = 4;
    constexpr qint64 sizeOffset = 8;
    const qint64 first = tagCountPosition + sizeof(quint32);
    const qint64 end = std::min(first + numberAt(file, tagCountPosition) * entrySize, file.size());
    for (qint64 entry = first; entry < end; entry += entrySize) {
        if (bytesAt(file, entry, signatureSize) == "desc")
            return numberAt(file, entry + sizeOffset) == 0 ? 0 : numberAt(file, entry + positionOffset);
    }
    return 0;
}

std::optional<QString> readAsciiDescription(QFile &file, qint64 tag)
{
    constexpr qint64 lengthOffset = 8;
    constexpr qint64 textOffset = 12;
    const qint64 length = numberAt(file, tag + lengthOffset);
    if (length == 0 || length > longestDescription)
        return std::nullopt;
    const QByteArray text = bytesAt(file, tag + textOffset, length);
    if (text.size() != length)
        return std::nullopt;
    return QString::fromLatin1(text.chopped(1));
}

// The text of the first language.
std::optional<QString> readUnicodeDescription(QFile &file, qint64 tag)
{
    constexpr qint64 lengthOffset = 20;
    constexpr qint64 positionOffset = 24;
    constexpr qint64 headerSize = 28;
    const qint64 length = numberAt(file, tag + lengthOffset);
    const qint64 position = numberAt(file, tag + positionOffset);
    if (length > longestDescription || position < headerSize)
        return std::nullopt;
    const QByteArray text = bytesAt(file, tag + position, length);
    if (text.size() != length)
        return std::nullopt;
    return QStringDecoder(QStringDecoder::Utf16BE).decode(text);
}

std::optional<QString> readDescription(QFile &file)
{
    const qint64 tag = findDescriptionTag(file);
    const QByteArray type = tag == 0 ? QByteArray() : bytesAt(file, tag, signatureSize);
    if (type == "desc")
        return readAsciiDescription(file, tag);
    if (type == "mluc")
        return readUnicodeDescription(file, tag);
    return std::nullopt;
}

} // namespace

void IccProfiles::scanInstalled(const QString &engineFolder)
{
    scanIccFolder(engineFolder + "/Resources/ICC"_L1);
    for (const QString &folder :
         QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, u"color/icc"_s, QStandardPaths::LocateDirectory))
        scanIccFolder(folder);
}

void IccProfiles::scanIccFolder(const QString &folder)
{
    const QString realPath = QFileInfo(folder).canonicalFilePath();
    if (realPath.isEmpty() || m_scannedFolders.contains(realPath))
        return;
    m_scannedFolders.insert(realPath);
    for (const QFileInfo &entry : QDir(folder).entryInfoList(QDir::Files | QDir::Dirs | QDir::Readable | QDir::NoDotAndDotDot)) {
        if (entry.isDir())
            scanIccFolder(entry.filePath());
        else
            readIccHeader(entry.filePath());
    }
}

void IccProfiles::readIccHeader(const QString &path)
{
    constexpr qint64 spacePosition = 16;
    QFile file(path);
    const std::optional<QString> description = file.open(QIODevice::ReadOnly) ? readDescription(file) : std::nullopt;
    if (!description)
        return;
    const QString baseName = QFileInfo(path).completeBaseName();
    // Some profiles count the zeros behind their text.
    const QString name = baseName.startsWith("Generic Corvane"_L1) ? baseName : description->section(QChar::Null, 0, 0);
    m_profiles.append({.path = path, .name = name, .space = bytesAt(file, spacePosition, signatureSize)});
}

void IccProfiles::addListCommands(LineProtocol &protocol) const
{
    const QMap<QString, QByteArray> spaces{
        {"ListGrayProfiles", "GRAY"}, {"ListRGBProfiles", "RGB "}, {"ListCMYKProfiles", "CMYK"}, {"ListLabProfiles", "Lab "}};
    for (const QString &command : spaces.keys()) {
        protocol.addListCommand(command, [this, &protocol, space = spaces.value(command)] {
            for (const Profile &profile : m_profiles) {
                if (profile.space == space)
                    protocol.writeLine("ICCProfile="_L1 + profile.name);
            }
        });
    }
}

QString IccProfiles::resolve(const QString &value) const
{
    const Reference reference = Reference::parse(value);
    if (reference.kind != Reference::Name)
        return reference.text;
    const auto found = std::ranges::find(m_profiles, reference.text, &Profile::name);
    return found == m_profiles.end() ? QString() : found->path;
}

} // namespace preflight
