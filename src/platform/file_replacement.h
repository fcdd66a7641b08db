#pragma once

#include "platform/folder_handle.h"

#include <QFile>

namespace platform {

// Writes a whole file, which takes the place of the one with that name on commit(), its rights and its group. Without commit()
// everything stays as it was.
//
// QSaveFile would follow a link that somebody else has put in the place of the name, and replace what it leads to. Here only
// links for which isOurLink() holds are followed; any other is replaced itself.
class FileReplacement : public QFile
{
public:
    explicit FileReplacement(const QString &path) : m_path(path) {}
    ~FileReplacement() override;

    // Only with QIODevice::WriteOnly.
    bool open(OpenMode) override;

    // An open QFile that was given a handle has no name.
    QString fileName() const override { return m_path; }

    // False when something could not be written. Then the old file is still there.
    [[nodiscard]] bool commit();

protected:
    // Writes nothing more after a failure, which may pass and leave a gap.
    qint64 writeData(const char *data, qint64 size) override;

private:
    bool fail();

    const QString m_path;
    std::optional<ItemPlace> m_target;
    QByteArray m_unfinished;
    bool m_isWhole = true;
};

// Opens the file at the path itself for writing, with QIODevice::Append or emptied. A missing one is made. Fails when the name is
// somebody else's link, or a pipe, whose reader could keep the writer waiting for ever.
[[nodiscard]] bool openForWriting(QFile &, const QString &path, QIODevice::OpenMode);

// Replaces the file by one with this content.
[[nodiscard]] bool replaceFile(const QString &path, const QByteArray &content);

} // namespace platform
