#pragma once

#include <QDateTime>
#include <QHash>
#include <QString>
#include <QStringList>

#include <memory>
#include <mutex>

namespace ZECore {

struct XmlNode;

// The originals that an element has taken and left in place: paths below the watched folder, remote paths, or mail keys
// (login, mailbox validity, message id). All who open one file in this process share one list. Any thread.
class LeaveOriginalsList
{
public:
    // Null when the file is missing or can't be read.
    static std::shared_ptr<LeaveOriginalsList> open(const QString &file);

    // The list of what has been taken from there. A new one is begun when the file is missing or belongs to another place; one
    // that can't be read is left alone, because all originals would be taken again. Null then, and when it can't be written.
    static std::shared_ptr<LeaveOriginalsList> openOrCreate(const QString &file, const QString &backing);

    // Begins an empty list. Null when it can't be written.
    static std::shared_ptr<LeaveOriginalsList> create(const QString &file, const QString &backing);

    QString getFile() const { return m_file; }

    // Says whose originals these are. An element with another backing begins a new list.
    QString getBackingFolderPath() const;

    // The originals have been moved to another place. False: the list can't be written, and stays as it was.
    [[nodiscard]] bool moveTo(const QString &backing);

    bool hasFile(const QString &entry) const;

    // A folder's time and size also change when a file manager shows it. So it has not changed while it has the fingerprint that
    // was entered, whatever else is different.
    bool hasChanged(const QString &entry, const QDateTime &modified, qint64 size, const QString &fingerprint = {}) const;

    // Updates an entry that is there already. Only folders have a fingerprint.
    bool addFile(const QString &entry, const QDateTime &modified, qint64 size, const QString &fingerprint = {});
    void removeFile(const QString &entry);

    // Where both have an entry, the other's counts. False: the list can't be written, and stays as it was.
    [[nodiscard]] bool addAll(const LeaveOriginalsList &other);

    // A running folder sees this too. False: the list can't be written, and stays as it was.
    [[nodiscard]] bool clear();

    QStringList getStoredFilesPath() const;

private:
    struct Entry
    {
        QString date;

        // The same in milliseconds since 1970.
        qint64 moment = 0;
        qint64 size = 0;
        QString fingerprint;
    };

    explicit LeaveOriginalsList(const QString &file) : m_file(file) {}
    static std::shared_ptr<LeaveOriginalsList> shared(const QString &file);
    bool read();
    static Entry readEntry(const XmlNode &);
    static QByteArray lineOf(const QString &path, const Entry &);

    // The caller of these two holds the lock. When the list can't be rewritten, what is in memory stays, too: its folder may be
    // running.
    bool append(const QByteArray &line);
    bool rewrite(const QString &backing, const QHash<QString, Entry> &);

    const QString m_file;
    mutable std::mutex m_mutex;
    QString m_backing;
    QHash<QString, Entry> m_entries;
    qsizetype m_lines = 0;
};

} // namespace ZECore
