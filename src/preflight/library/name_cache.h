#pragma once

#include <QMap>
#include <QString>

#include <optional>

namespace preflight {

// The display names of profile and action-list files, kept from run to run because the library is slow to open such a file.
// They lie in "Corvane/Velmora4Helper/Velmora4HelperCache" in the user's data folder, which several helpers may write at once.
class NameCache
{
public:
    // A file that is missing or damaged gives an empty cache.
    NameCache();

    // None when the file is unknown, or has changed since its name was entered.
    std::optional<QString> nameOf(const QString &path) const;

    void enter(const QString &path, const QString &name);

    // Writes the file if something was entered. A failure only costs time in the next run.
    void save();

private:
    struct Entry
    {
        QString modification;
        QString name;
    };

    const QString m_file;
    QMap<QString, Entry> m_entries;
    bool m_hasChanged = false;
};

} // namespace preflight
