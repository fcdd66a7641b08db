#include "configurators/flight_check/result_file.h"

#include "configurators/frame/job_failure.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

static bool isSectionTitle(const QString &line)
{
    // English, German, Spanish, French and Dutch.
    static const QStringList titles =
        u"File;Pages;Page Setup;Print;Colors;Trapping;Fonts;Images;"
        "Datei;Seiten;Seitenformat;Drucken;Farben;Überfüllung;Schriften;Bilder;"
        "Archivo;Páginas;Conf. pág.;Imprimir;Colores;Encimado;Fuentes;Imágenes;"
        "Fichier;Pages;Format;Imprimé;Couleurs;Défonce;Polices;Images;"
        "Bestand;Pagina's;Pagina-inst.;Afdrukken;Kleuren;Overlapping;Overlap;Lettertypen;Afbeelding"_s.split(u';');
    return titles.contains(line);
}

// The finding as an element that is named after the line's closing word. None when the line is no finding.
static std::optional<XmlNode> findingIn(const QString &line)
{
    static const QStringList errorWords{u"Error"_s, u"Erreur"_s, u"Fout"_s, u"Fehler"_s};
    constexpr qsizetype margin = 2;
    QStringList words;
    if (line.startsWith(u'X'))
        words = errorWords;
    else if (line.startsWith(u'!'))
        words = {u"Warning"_s};
    for (const QString &word : words) {
        const qsizetype length = std::max<qsizetype>(0, line.size() - word.size() - 2 * margin);
        if (line.endsWith(word))
            return XmlNode{.name = word, .text = line.mid(margin, length)};
    }
    return std::nullopt;
}

static bool isWarning(const XmlNode &finding)
{
    return finding.name == "Warning"_L1;
}

ResultFile::ResultFile(const QString &path)
{
    const std::optional<QByteArray> bytes = FileHandler::readFile(path);
    if (!bytes)
        failJob(u"Can't open result file '%1'"_s, path);
    QString text = Helmfern::Encode::decodeUnicodeOrLocal(*bytes);
    // The findings of a damaged file, or of one in another encoding, would not be seen.
    if (text.contains(QChar(0)))
        failJob(u"Result file '%1' is damaged"_s, path);
    m_lines = text.replace(u'\r', u'\n').split(u'\n', Qt::SkipEmptyParts);
}

ResultLevel ResultFile::level() const
{
    ResultLevel level = ResultLevel::Success;
    for (const QString &line : m_lines) {
        if (const std::optional<XmlNode> finding = findingIn(line))
            level = std::max(level, isWarning(*finding) ? ResultLevel::Warning : ResultLevel::Error);
    }
    return level;
}

void ResultFile::addSections(XmlNode &summary) const
{
    static const QRegularExpression unfitForName(uR"([^\p{L}.\-])"_s);
    XmlNode *section = nullptr;
    for (const QString &line : m_lines) {
        const std::optional<XmlNode> finding = findingIn(line);
        if (isSectionTitle(line))
            section = &summary.add(QString(line).remove(unfitForName));
        else if (section && finding)
            section->children.insert(isWarning(*finding) ? section->children.begin() : section->children.end(), *finding);
    }
}

} // namespace configurators
