#include "corekit/element/preset_names.h"

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {
struct TranslatedPreset
{
    QStringView language;
    QStringView name;
    QStringView translation;
};
} // namespace

// Written down from memory: no application in these languages was at hand. Job scripts therefore try the English name as well.
// The names of the PDF standards, such as "[PDF/X-4:2008]", are the same in all languages.
static constexpr TranslatedPreset translatedPresets[] = {
    {u"German", u"[High Quality Print]", u"[Qualitativ hochwertiger Druck]"},
    {u"German", u"[Press Quality]", u"[Druckausgabequalität]"},
    {u"German", u"[Smallest File Size]", u"[Kleinste Dateigröße]"},
    {u"German", u"[Illustrator Default]", u"[Illustrator-Standard]"},
    {u"Italian", u"[High Quality Print]", u"[Stampa di alta qualità]"},
    {u"Italian", u"[Press Quality]", u"[Qualità tipografica]"},
    {u"Italian", u"[Smallest File Size]", u"[Dimensioni file minime]"},
    {u"Japanese", u"[High Quality Print]", u"[高品質印刷]"},
    {u"Japanese", u"[Press Quality]", u"[プレス品質]"},
    {u"Japanese", u"[Smallest File Size]", u"[最小ファイルサイズ]"},
    {u"Japanese", u"[Illustrator Default]", u"[Illustrator 初期設定]"},
    {u"Spanish", u"[High Quality Print]", u"[Impresión de alta calidad]"},
    {u"Spanish", u"[Press Quality]", u"[Calidad de prensa]"},
    {u"Spanish", u"[Smallest File Size]", u"[Tamaño de archivo más pequeño]"},
};

QString presetNameIn(const QString &language, const QString &preset)
{
    for (const TranslatedPreset &known : translatedPresets) {
        if (known.language == language && known.name == preset)
            return known.translation.toString();
    }
    return preset;
}

} // namespace ZECore
