#pragma once

#include "supportkit/base/framework_object.h"

#include <QFile>

// A text file.
class ScriptFile : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("open", "Opens the file for reading (r), for writing anew (w) or at its end (a); true when that was possible.")
    Q_CLASSINFO("readLine", "The next line without its end; null behind the last one.")
    Q_CLASSINFO("read", "All that is left to read.")
    Q_CLASSINFO("write", "Writes a text.")
    Q_CLASSINFO("writeLine", "Writes a text and a line feed.")
    Q_CLASSINFO("close", "Closes the file; true when all was written.")
public:
    ScriptFile(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, const QString &encoding);

    // The constructor for scripts; it takes a path and optionally an encoding.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE bool open(const QString &mode);
    Q_INVOKABLE QVariant readLine();
    Q_INVOKABLE QString read();

    // For JavaScript, which takes long to ask for each line: several whole lines with their ends. Empty behind the last one.
    QString readLines();

    Q_INVOKABLE bool write(const QString &text);
    Q_INVOKABLE bool writeLine(const QString &text) { return write(text + u'\n'); }
    Q_INVOKABLE bool close();

private:
    const QString m_path;
    QFile m_file;
    const QString m_encoding;

    // The whole decoded content, while the file is open for reading.
    QString m_text;

    // A carriage return only where the text has no line feed, as in exports of FileMaker and old Macintosh programs.
    QChar m_lineEnd;

    qsizetype m_position = 0;

    // False after a write that failed, until the file is closed.
    bool m_isComplete = true;
};

// File.exists(path) and its kin
class FileFunctions : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("exists", "Whether there is a file of this path.")
    Q_CLASSINFO("remove", "Removes a file; false when there was none or it stays.")
    Q_CLASSINFO("move", "Moves a file; false when the other path is taken.")
    Q_CLASSINFO("copy", "Copies a file; false when something else has the other path.")
    Q_CLASSINFO("size", "The number of bytes. Raises an error while the file's share is away.")
    Q_CLASSINFO("read", "All text of a file. Raises an error while its share is away.")
    Q_CLASSINFO("write", "Replaces a file by this text; true when all was written.")
public:
    using FrameworkObject::FrameworkObject;

    Q_INVOKABLE bool exists(const QString &path) const;
    Q_INVOKABLE bool remove(const QString &path) const;
    Q_INVOKABLE bool move(const QString &from, const QString &to) const;
    Q_INVOKABLE bool copy(const QString &from, const QString &to) const;
    Q_INVOKABLE double size(const QString &path) const;
    Q_INVOKABLE QString read(const QString &path, const QString &encoding = {}) const;
    Q_INVOKABLE bool write(const QString &path, const QString &text, const QString &encoding = {}) const;
};
