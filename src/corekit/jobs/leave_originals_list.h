#pragma once

#include <QDateTime>
#include <QHash>
#include <QString>
#include <QStringList>

#include <memory>
#include <mutex>

namespace ZECore {

// The originals that an element has taken and left in place: paths below the watched folder, remote paths, or mail keys
// (login, mailbox validity, message id). All who open one file in this process share one list. Any thread.
class LeaveOriginalsList
{
public:
    static std::shared_ptr<LeaveOriginalsList> open(const QString &file); // null: missing or unreadable
    static std::shared_ptr<LeaveOriginalsList> create(const QString &file,
                                                      const QString &backing); // begins anew; null: cannot be written
    QString getFile() const { return file_; }
    QString getBackingFolderPath() const; // whose originals these are: with another one the list begins anew
    bool hasFile(const QString &entry) const;
    bool hasChanged(const QString &entry, const QDateTime &modified, qint64 size) const;
    bool addFile(const QString &entry, const QDateTime &modified, qint64 size); // also updates
    void removeFile(const QString &entry);
    [[nodiscard]] bool clear(); // also for the running folder; false: it cannot be written, and stays as it was
    QStringList getStoredFilesPath() const;

private:
    struct Entry
    {
        QString date;
        qint64 size = 0;
    };
    explicit LeaveOriginalsList(const QString &file) : file_(file) {}
    static std::shared_ptr<LeaveOriginalsList> shared(const QString &file);
    bool read();
    static bool write(const QString &file, const QString &backing, const QHash<QString, Entry> &);
    bool append(const QByteArray &line) const; // the lock is held

    const QString file_;
    mutable std::mutex mutex_;
    QString backing_;
    QHash<QString, Entry> entries_;
};

} // namespace ZECore
