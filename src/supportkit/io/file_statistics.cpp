/*
 * Gathers facts about a file once, on construction, and keeps them in a map by tag, from which the
 * getters answer without touching the file again. A missing file leaves the map empty, so later
 * changes to the file, even its creation, don't show in an existing object.
 */
#include "supportkit/io/file_statistics.h"

#include "corekit/files/file_handler.h"
#include "corekit/metadata/job_measures.h"
#include "platform/regular_file.h"

#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <QXmlStreamReader>

using namespace Qt::StringLiterals;

// Scripts compare this name, so it must not depend on the language of the server. Qt only tells the translated one.
static QString englishNameOf(const QMimeType &type)
{
    // For application/pdf this looks for mime/application/pdf.xml in the data folders. If there is
    // none, the path is empty, opening fails and the translated name has to do.
    QFile description(QStandardPaths::locate(QStandardPaths::GenericDataLocation, u"mime/%1.xml"_s.arg(type.name())));
    if (!description.open(QIODevice::ReadOnly))
        return type.comment();
    QXmlStreamReader reader(&description);
    // Enters the root element mime-type and goes through its children. Translated comments carry a
    // language attribute, so the one without attributes is the English one. Other children are
    // skipped whole, so that nothing inside them is taken for it.
    while (reader.readNextStartElement()) {
        if (reader.name() == u"comment" && reader.attributes().isEmpty())
            return reader.readElementText();
        if (reader.name() != u"mime-type")
            reader.skipCurrentElement();
    }
    return type.comment();
}

FileStatistics::FileStatistics(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path)
    : FrameworkObject(std::move(environment))
{
    if (!QFileInfo::exists(path))
        return;
    const QMimeDatabase types;
    platform::RegularFile file(path);
    const bool isReadable = file.open(QIODevice::ReadOnly);
    // Name and content together decide the type. When the file can't be opened, the extension
    // alone does, which needs no reading.
    m_values.insert(u"FileType"_s,
                    englishNameOf(isReadable ? types.mimeTypeForFileNameAndData(path, &file)
                                             : types.mimeTypeForFile(QFileInfo(path), QMimeDatabase::MatchExtension)));
    m_values.insert(u"ByteCount"_s, double(ZECore::FileHandler::getByteCount(path)));
    // Without a measurement these three tags are missing: getTags doesn't list them, and getNumber
    // gives 0.
    if (const auto measured = ZECore::measureJob(path)) {
        m_values.insert(u"NumberOfPages"_s, double(measured->pages));
        m_values.insert(u"PageWidth"_s, double(measured->width));
        m_values.insert(u"PageHeight"_s, double(measured->height));
    }
}

std::unique_ptr<FrameworkObject> FileStatistics::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                        const QVariantList &arguments)
{
    return arguments.size() == 1 ? std::make_unique<FileStatistics>(environment, arguments[0].toString()) : nullptr;
}
