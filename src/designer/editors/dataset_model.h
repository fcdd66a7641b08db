#pragma once

#include "corekit/xml/sdocument.h"

#include <QAbstractItemModel>

#include <deque>

namespace GuiLib {

// A dataset of a job as a tree in which each row has a location path, and each path leads back to its row. The children of a
// row are made when they are first asked for, so a large dataset opens quickly. Qt::UserRole gives the path.
class DatasetModel : public QAbstractItemModel
{
    Q_OBJECT

public:
    // Which result types a row can give.
    enum class Shape { Value, LanguageText, List, Structure };

    // What a path or expression finds in the document.
    struct Finding
    {
        QString path;
        qsizetype count = 0;

        // The first node that is selected.
        ZECore::SNode node;

        // What an expression computes, when it selects no nodes.
        ZECore::SNode::Result type = ZECore::SNode::Result::Nodes;

        QString value;
    };

    // The same, with the row of the first node.
    struct Selection
    {
        qsizetype count = 0;
        QModelIndex index;
        ZECore::SNode::Result type = ZECore::SNode::Result::Nodes;
        QString value;
    };

    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    int rowCount(const QModelIndex &parent = {}) const override;
    bool hasChildren(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;

    // Null for a row that only groups others.
    ZECore::SNode node(const QModelIndex &index) const { return itemOf(index).node; }

    Shape shape(const QModelIndex &index) const { return shapeOf(itemOf(index)); }

    // What the path of the row selects, without a search for it.
    Selection selectionAt(const QModelIndex &index) const
    {
        return {.count = 1, .index = index, .value = valueOf(itemOf(index))};
    }

    // The part of a selection that can take long in a large document. Any thread may call it.
    virtual Finding find(const QString &path) const = 0;

    virtual Selection selectionOf(const Finding &finding) const = 0;
    Selection select(const QString &path) const { return selectionOf(find(path)); }

    // The paths that continue the last step of what has been typed so far.
    QStringList completions(const QString &typed) const;

    // Expressions that compute a number or a truth value, for the node that the path selects and for the whole document.
    virtual QStringList expressions(const QString & /*path*/) const { return {}; }

protected:
    struct Item
    {
        ZECore::SNode node;
        QString name;

        // The position among the siblings of the same name, from 1. It is 0 when the name is unique.
        int ordinal = 0;

        const Item *parent = nullptr;
        int row = 0;
        mutable std::optional<QList<const Item *>> children;
    };

    explicit DatasetModel(const ZECore::SNode &rootNode);

    const Item &root() const { return m_items.front(); }
    const QList<const Item *> &childrenOf(const Item &item) const;
    QModelIndex indexOf(const Item &item) const;

    // Gives node, name and ordinal of each child.
    virtual QList<Item> readChildren(const Item &item) const = 0;

    // Must be cheap: views ask it for every row of an open branch.
    virtual bool mayHaveChildren(const Item &item) const = 0;

    virtual Shape shapeOf(const Item &item) const = 0;
    virtual QString pathOf(const Item &item) const = 0;
    virtual QString textOf(const Item &item, int column) const = 0;
    virtual QString valueOf(const Item &item) const = 0;

    // The rows that the first step of a path can name.
    virtual QList<const Item *> firstSteps() const { return childrenOf(root()); }

private:
    const Item &itemOf(const QModelIndex &index) const;
    Selection rowAt(const QString &path) const;

    // A deque never moves its items, to which indexes and other items point.
    mutable std::deque<Item> m_items;
};

} // namespace GuiLib
