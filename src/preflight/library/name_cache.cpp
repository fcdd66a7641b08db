/*
 * Keeps a map from a file's path to its display name and modification time, which the constructor
 * reads from an XML file and save() writes back. nameOf() hands out a name only while the file's
 * present modification time equals the stored one, so an edited file counts as unknown until
 * enter() is called for it again. Nothing reaches the disk before save().
 */
#include "preflight/library/name_cache.h"

#include "platform/file_replacement.h"
#include "platform/paths.h"

#include <QDateTime>
#include <QDir>
#include <QXmlStreamReader>

using namespace Qt::StringLiterals;

namespace preflight {

// The time goes down to the millisecond. A file that does not exist has an invalid time, which
// gives an empty text.
static QString modificationOf(const QString &path)
{
    return QFileInfo(path).lastModified().toString(u"yyyyMMdd-hhmmsszzz"_s);
}

NameCache::NameCache()
    : m_file(platform::specialFolderPath(platform::SpecialFolder::UserData) + "/Corvane/Velmora4Helper/Velmora4HelperCache"_L1)
{
    QFile file(m_file);
    if (!file.open(QIODevice::ReadOnly))
        return;
    QXmlStreamReader reader(&file);
    reader.readNextStartElement();
    while (reader.readNextStartElement()) {
        QMap<QString, QString> texts;
        // Takes the children of one entry by name, in whatever order they stand. readElementText()
        // stops at the child's end tag, so the next call finds its sibling, or returns false at
        // the end of the entry.
        while (reader.readNextStartElement()) {
            const QString name = reader.name().toString();
            texts.insert(name, reader.readElementText());
        }
        m_entries.insert(texts.value(u"Path"_s), {texts.value(u"Modification"_s), texts.value(u"Name"_s)});
    }
    if (reader.hasError())
        m_entries.clear();
}

std::optional<QString> NameCache::nameOf(const QString &path) const
{
    const auto entry = m_entries.find(path);
    if (entry == m_entries.end() || entry->modification != modificationOf(path))
        return std::nullopt;
    return entry->name;
}

void NameCache::enter(const QString &path, const QString &name)
{
    m_entries.insert(path, {modificationOf(path), name});
    m_hasChanged = true;
}

void NameCache::save()
{
    platform::FileReplacement file(m_file);
    // The order matters: an unchanged cache neither makes the folder nor opens the file.
    if (!m_hasChanged || !QDir().mkpath(QFileInfo(m_file).path()) || !file.open(QIODevice::WriteOnly))
        return;
    QXmlStreamWriter xml(&file);
    xml.setAutoFormatting(true);
    xml.setAutoFormattingIndent(2);
    xml.writeDTD(u"<!DOCTYPE Cache>"_s);
    xml.writeStartElement(u"MutatorCaches"_s);
    for (const auto &[path, entry] : m_entries.asKeyValueRange()) {
        xml.writeStartElement(u"MutatorCache"_s);
        xml.writeTextElement(u"Path"_s, path);
        xml.writeTextElement(u"Modification"_s, entry.modification);
        xml.writeTextElement(u"Name"_s, entry.name);
        xml.writeEndElement();
    }
    xml.writeEndDocument();
    // Stays true when writing fails, so that a later save() tries again.
    m_hasChanged = !file.flush() || !file.commit();
}

} // namespace preflight
