#pragma once

#include "designer/editors/dataset_model.h"

namespace GuiLib {

// An XML or JDF dataset: a row for each element and attribute, with its name and value. Paths are XPath.
class XmlModel : public DatasetModel
{
    Q_OBJECT

public:
    // For a JDF dataset the server binds "jdf" to the default namespace. `writesJdf` makes the paths of rows use that prefix.
    XmlModel(const ZECore::SDocument &document, bool isJdf, bool writesJdf);

    int columnCount(const QModelIndex & = {}) const override { return 2; }
    Finding find(const QString &path) const override;
    Selection selectionOf(const Finding &finding) const override;
    QStringList expressions(const QString &path) const override;

protected:
    QList<Item> readChildren(const Item &item) const override;
    bool mayHaveChildren(const Item &item) const override;
    Shape shapeOf(const Item &item) const override;
    QString pathOf(const Item &item) const override;
    QString textOf(const Item &item, int column) const override;
    QString valueOf(const Item &item) const override;

private:
    QString stepTo(const Item &item) const;
    QModelIndex indexOfNode(const ZECore::SNode &node) const;

    const ZECore::SNode m_document;
    ZECore::SMap m_prefixes;
    const bool m_writesJdf;
};

} // namespace GuiLib
