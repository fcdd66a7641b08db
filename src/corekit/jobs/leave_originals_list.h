#pragma once

#include <QDateTime>
#include <QString>
#include <QStringList>

#include <memory>

namespace ZECore {

// Paths below the watched folder, remote paths, or mail keys: login, mailbox validity, message id
class LeaveOriginalsList {
public:
    static std::shared_ptr<LeaveOriginalsList> open(const QString &file), create(const QString &file, const QString &backing);
    QString getBackingFolderPath() const;  // whose originals these are, see below
    bool hasFile(const QString &entry) const, hasChanged(const QString &entry, const QDateTime &modified, qint64 size) const;
    bool addFile(const QString &entry, const QDateTime &modified, qint64 size);  // also updates
    void removeFile(const QString &entry), clear();  // clear also counts for the running folder
    QStringList getStoredFilesPath() const;
};

} // namespace ZECore
