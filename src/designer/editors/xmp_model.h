#pragma once

#include "designer/editors/dataset_model.h"

#include <QHash>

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

    // A path is followed from row to row, which is quick.
    Finding find(const QString &path) const override { return {.path = path}; }
    Selection selectionOf(const Finding &finding) const override;

protected:
    QList<Item> readChildren(const Item &item) const override;
    bool mayHaveChildren(const Item &item) const override;
    Shape shapeOf(const Item &item) const override;
    QString pathOf(const Item &item) const override;
    QString textOf(const Item &item, int column) const override;
    QString valueOf(const Item &item) const override;
    QList<const Item *> firstSteps() const override;

private:
    const Item *memberOf(const Item &array, const QString &predicate) const;

    // In the order of the packet.
    QStringList m_namespaces;

    // The properties of the packet by their namespaces.
    QHash<QString, QList<ZECore::SNode>> m_properties;
};

} // namespace GuiLib
