#pragma once

#include <QString>

namespace platform {

// Makes the fonts of a folder known to every program that this user starts, as long as the object lives.
class ActiveFonts
{
public:
    explicit ActiveFonts(const QString &folder);
    ~ActiveFonts();
    Q_DISABLE_COPY(ActiveFonts)

private:
    QString m_link;
};

} // namespace platform
