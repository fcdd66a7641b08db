/*
 * Holds the behaviour that datasets share and picks the class for each model. openDataset() looks
 * up the model and the path of a named dataset and passes them to newDataset().
 * openEmbeddedDataset() needs no model, as it treats embedded metadata as XMP.
 */
#include "supportkit/datasets/dataset.h"

#include "corekit/metadata/metadata_manager.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/datasets/dataset_xml.h"
#include "supportkit/datasets/dataset_xmp.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

Dataset::Dataset(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, const QString &model)
    : FrameworkObject(std::move(environment)), m_path(path), m_model(model)
{
}

bool Dataset::hasValidData() const
{
    // QFileInfo gives size 0 for a missing file, so a missing file and an empty one both count as
    // invalid.
    return QFileInfo(m_path).size() > 0;
}

Map *Dataset::createEmptyMap() const
{
    return new Map(environment());
}

Map *Dataset::createDefaultMap() const
{
    return createEmptyMap();
}

// The base class understands no paths, so itemsAt() is empty here as well.
QStringList Dataset::valuesAt(const QString &, const Map *) const
{
    return {};
}

std::unique_ptr<Dataset> openDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const ZECore::IJT &ticket,
                                     const QString &name)
{
    // If two entries share a name, the first one decides the model.
    for (const ZECore::DatasetEntry &entry : ticket.getDatasets())
        if (entry.name == name)
            return newDataset(environment, entry.model, ZECore::MetadataManager::instance().getDatasetPath(ticket, name));
    return nullptr;
}

std::unique_ptr<Dataset> openEmbeddedDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const QString &file,
                                             bool writable)
{
    if (writable)
        return std::make_unique<DatasetEmbeddedXMP>(environment, file);
    return std::make_unique<DatasetXMP>(environment, file, DatasetXMP::Place::Embedded);
}

std::unique_ptr<Dataset> newDataset(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const QString &model,
                                    const QString &path)
{
    if (model == u"XML")
        return std::make_unique<DatasetXML>(environment, path);
    if (model == u"JDF")
        return std::make_unique<DatasetJDF>(environment, path);
    if (model == u"XMP")
        return std::make_unique<DatasetXMP>(environment, path, DatasetXMP::Place::File);
    // The comparisons above are exact, so "xml" ends up here too. The object then reports Opaque
    // as its model, not the name that was passed in.
    return std::make_unique<Dataset>(environment, path, u"Opaque"_s);
}
