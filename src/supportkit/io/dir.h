#pragma once

#include "supportkit/base/framework_object.h"

#include <QDir>

class ScriptDir : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("entryList",
                "The names of all files and folders in it, but for hidden ones, or of those that match a pattern such as *.pdf. "
                "Raises an error when the folder can't be read.")
    Q_CLASSINFO("path", "The path of the folder.")
public:
    ScriptDir(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path);

    // The constructor for scripts; it takes a path.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE QStringList entryList(const QString &pattern = {}) const;
    Q_INVOKABLE QString path() const { return m_path.isEmpty() ? m_path : QDir(m_path).absolutePath(); }

private:
    // An empty path, such as that of an empty property, stays empty. It must not become the working folder. Any other stays as
    // it was written, because ".." behind a link leads out of the folder that the link stands for.
    const QString m_path;
};

// Dir.exists(path) and its kin
class DirFunctions : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("exists", "Whether there is a folder of this path.")
    Q_CLASSINFO("create", "Makes a folder and those above it; true when it is there.")
    Q_CLASSINFO("remove", "Removes a folder with all that is in it; false when there was none or it stays.")
public:
    using FrameworkObject::FrameworkObject;

    Q_INVOKABLE bool exists(const QString &path) const { return !path.isEmpty() && QDir(path).exists(); }
    Q_INVOKABLE bool create(const QString &path) const;
    Q_INVOKABLE bool remove(const QString &path) const;
};
