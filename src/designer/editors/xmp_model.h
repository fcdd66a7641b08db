#pragma once

#include "designer/editors/dataset_model.h"

namespace GuiLib {

// An XMP packet: its properties grouped by schema, with the members of arrays and the fields of structures below them. How the
// packet happens to be written (attributes or elements, one description or many, nested ones) makes no difference. Paths read
// dc:creator/*[2] or dc:title/*[@xml:lang='de'].
class XMPModel : public DatasetModel
{
    Q_OBJECT

public:
    explicit XMPModel(const ZECore::SDocument &document);

    int columnCount(const QModelIndex & = {}) const override { return 1; }
    Selection select(const QString &path) const override;

protected:
    QList<Item> readChildren(const Item &item) const override;
    bool mayHaveChildren(const Item &item) const override { return !childrenOf(item).isEmpty(); }
    Shape shapeOf(const Item &item) const override;
    QString pathOf(const Item &item) const override;
    QString textOf(const Item &item, int column) const override;
    QList<const Item *> firstSteps() const override;

private:
    QList<ZECore::SNode> topProperties() const;
    const Item *memberOf(const Item &array, const QString &predicate) const;
};

} // namespace GuiLib
