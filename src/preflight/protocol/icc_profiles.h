#pragma once

#include "preflight/protocol/line_protocol.h"

#include <QSet>

namespace preflight {

// The installed colour profiles, in the order in which they were found.
class IccProfiles
{
public:
    // Looks in "Resources/ICC" in the engine's folder, then in "color/icc" in the system's data folders.
    void scanInstalled(const QString &engineFolder);

    // Adds the readable profiles in the folder and below it. Each real folder is read once, however many links lead to it.
    void scanIccFolder(const QString &folder);

    // Adds "ListGrayProfiles" and its three siblings. This object must outlive the protocol's run().
    void addListCommands(LineProtocol &protocol) const;

    // The file that "Path:..." or "Name:..." stands for. Empty for an unknown name and for any other value.
    QString resolve(const QString &value) const;

private:
    struct Profile
    {
        QString path;
        QString name;
        // "GRAY", "RGB ", "CMYK", "Lab " or another.
        QByteArray space;
    };

    void readIccHeader(const QString &path);

    QList<Profile> m_profiles;
    QSet<QString> m_scannedFolders;
};

} // namespace preflight
