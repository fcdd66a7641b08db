#pragma once

#include <QString>

namespace platform {

class ActiveFonts
{
public:
    explicit ActiveFonts(const QString &folder);
    ~ActiveFonts();
    Q_DISABLE_COPY(ActiveFonts)
}; // fontconfig

} // namespace platform
