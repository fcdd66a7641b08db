#pragma once

#include "preflight/library/cvl_library.h"
#include "preflight/protocol/icc_profiles.h"

#include <deque>

namespace preflight {

// One block of colour-management settings, together with all that it points to.
class ColourSettings
{
public:
    // Reads the parameters with the suffix: none for images or everything, "2" for the other objects.
    ColourSettings(const CvlLibrary &library, Parameters &parameters, const IccProfiles &profiles, const QString &suffix);
    Q_DISABLE_COPY(ColourSettings)

    // The block for "ConfigureColorManagement". It is good as long as this object lives.
    const cvl::ColorManagement *block(cvl::ColourScope scope, bool isEnabled);

private:
    void readProfiles(cvl::ProfileSet &set, const QString &side, Parameters &parameters, const IccProfiles &profiles);

    std::deque<QString> m_texts;
    std::deque<cvl::FilePath> m_paths;
    cvl::ProfileSet m_source;
    cvl::ProfileSet m_target;
    cvl::ColorManagement m_block;
};

} // namespace preflight
