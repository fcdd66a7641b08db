#include "preflight/library/colour_settings.h"

#include "preflight/protocol/job_settings.h"

using namespace Qt::StringLiterals;

namespace preflight {

ColourSettings::ColourSettings(const CvlLibrary &library, Parameters &parameters, const IccProfiles &profiles,
                               const QString &suffix)
    : m_block(library.sized(cvl::ColorManagement{.source = &m_source, .target = &m_target}))
{
    constexpr cvl::Int objectDefinedIntent = 5410001;
    constexpr cvl::Int systemEngine = 0;
    static const QMap<QString, cvl::Int> intents{
        {"RelativeColorimetric", 5410002}, {"AbsoluteColorimetric", 5410003}, {"Saturation", 5410004}, {"Perceptual", 5410005}};
    static const QMap<QString, cvl::Int> engines{{"Adobe", 2}, {"LittleCMS", 3}};
    readProfiles(m_source, "Source"_L1 + suffix, parameters, profiles);
    readProfiles(m_target, "Target"_L1 + suffix, parameters, profiles);
    m_block.renderingIntent = parameters.choice("RenderingIntent"_L1 + suffix, intents, objectDefinedIntent);
    if (library.generation() == Generation::Older)
        return;
    m_block.engine = parameters.choice("CmmEngine"_L1 + suffix, engines, systemEngine);
    m_block.outputIntentOverridesSource = parameters.flag("OutIntOverridesSource"_L1 + suffix);
    m_block.outputIntentOverridesTarget = parameters.flag("OutIntOverridesTarget"_L1 + suffix);
}

void ColourSettings::readProfiles(cvl::ProfileSet &set, const QString &side, Parameters &parameters, const IccProfiles &profiles)
{
    static const QStringList spaces{u"Gray"_s, u"RGB"_s, u"CMYK"_s, u"Lab"_s};
    for (qsizetype i = 0; i < spaces.size(); ++i) {
        const QString value = parameters.text("Icc"_L1 + spaces[i] + side);
        const QString &path = m_texts.emplace_back(profiles.resolve(value));
        const cvl::Int style = Reference::parse(value).kind == Reference::Name ? cvl::Composed : cvl::AsSent;
        if (!path.isEmpty())
            set.profiles[i] = &m_paths.emplace_back(cvl::FilePath{.path = wide(path), .style = style});
    }
}

const cvl::ColorManagement *ColourSettings::block(cvl::ColourScope scope, bool isEnabled)
{
    m_block.scope = scope;
    m_block.enabled = isEnabled;
    return &m_block;
}

} // namespace preflight
