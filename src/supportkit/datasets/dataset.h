#pragma once

#include "supportkit/base/framework_object.h"
#include "supportkit/base/map.h"

#include <QStringList>

namespace ZECore {
class IJT;
}

// Metadata in a file of its own, or inside the job's file. Also the class of the model Opaque, which only a script understands.
class Dataset : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getPath", "The file that holds the metadata.")
    Q_CLASSINFO("hasValidData", "Whether the file can be read as its model says.")
    Q_CLASSINFO("getModel", "XML, JDF, XMP or Opaque.")
    Q_CLASSINFO("createEmptyMap", "A map without prefixes.")
    Q_CLASSINFO("createDefaultMap", "A map with the prefixes that the metadata itself uses.")
    Q_CLASSINFO("isEmbedded", "Whether the metadata lies inside the job's file.")
    Q_CLASSINFO("isWritable", "Whether the metadata can be changed.")
public:
    Dataset(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, const QString &model);

    Q_INVOKABLE QString getPath() const { return m_path; }
    Q_INVOKABLE virtual bool hasValidData() const;
    Q_INVOKABLE QString getModel() const { return m_model; }
    Q_INVOKABLE Map *createEmptyMap() const;
    Q_INVOKABLE virtual Map *createDefaultMap() const;
    Q_INVOKABLE virtual bool isEmbedded() const { return false; }
    Q_INVOKABLE virtual bool isWritable() const { return false; }

    // All texts that the path selects.
    virtual QStringList valuesAt(const QString &path, const Map *map = nullptr) const;

    // Like valuesAt(), but a path that selects a list gives the texts of its items.
    virtual QStringList itemsAt(const QString &path) const { return valuesAt(path); }

private:
    const QString m_path;
    const QString m_model;
};

// Null when the ticket has no dataset of this name.
std::unique_ptr<Dataset> openDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const ZECore::IJT &ticket,
                                     const QString &name);
std::unique_ptr<Dataset> openEmbeddedDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const QString &file,
                                             bool writable);
std::unique_ptr<Dataset> newDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const QString &model,
                                    const QString &path);
