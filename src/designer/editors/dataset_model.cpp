/*
 * Turns a document into tree rows that are read on demand, while derived classes supply the
 * children, paths and texts. Each index points to an Item in m_items, with the root at the front
 * standing for the invalid index. index and rowCount go through childrenOf, which reads the
 * children of an item at the first call and keeps them. completions works on the paths of those
 * rows.
 */
#include "designer/editors/dataset_model.h"

#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;
using ZECore::SNode;

namespace GuiLib {

DatasetModel::DatasetModel(const SNode &rootNode)
{
    m_items.push_back({.node = rootNode});
}

const DatasetModel::Item &DatasetModel::itemOf(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<const Item *>(index.constInternalPointer()) : root();
}

QModelIndex DatasetModel::indexOf(const Item &item) const
{
    return item.parent ? createIndex(item.row, 0, &item) : QModelIndex();
}

// An empty result is kept too, so an item is read once at most. This changes m_items without a
// lock, although it is const, so it must stay on one thread.
const QList<const DatasetModel::Item *> &DatasetModel::childrenOf(const Item &item) const
{
    if (item.children)
        return *item.children;
    QList<const Item *> children;
    for (Item &child : readChildren(item)) {
        child.parent = &item;
        child.row = int(children.size());
        children << &m_items.emplace_back(std::move(child));
    }
    return item.children.emplace(std::move(children));
}

QModelIndex DatasetModel::index(int row, int column, const QModelIndex &parent) const
{
    // value gives null for a row out of range, which then becomes an invalid index.
    const Item *child = childrenOf(itemOf(parent)).value(row);
    return child && column >= 0 && column < columnCount() ? createIndex(row, column, child) : QModelIndex();
}

QModelIndex DatasetModel::parent(const QModelIndex &index) const
{
    return index.isValid() ? indexOf(*itemOf(index).parent) : QModelIndex();
}

// Children hang on column 0 alone, as Qt views expect. An invalid parent has column -1 and counts
// the rows below the root.
int DatasetModel::rowCount(const QModelIndex &parent) const
{
    return parent.column() > 0 ? 0 : int(childrenOf(itemOf(parent)).size());
}

// Asks mayHaveChildren instead of counting, so that drawing a branch does not read the level below
// it.
bool DatasetModel::hasChildren(const QModelIndex &parent) const
{
    return parent.column() <= 0 && mayHaveChildren(itemOf(parent));
}

QVariant DatasetModel::data(const QModelIndex &index, int role) const
{
    constexpr int mostShown = 300;
    const Item &item = itemOf(index);
    switch (role) {
    case Qt::DisplayRole:
        // Cut before the line breaks are replaced, so that a huge value costs little. The tool tip
        // gets the text uncut.
        return textOf(item, index.column()).left(mostShown).replace(u'\n', u' ');
    case Qt::ToolTipRole:
        return plainToolTip(textOf(item, index.column()));
    case Qt::ForegroundRole:
        return index.column() == 0 && item.name.startsWith(u'@') ? QVariant(tone(Tone::WarningText)) : QVariant();
    case Qt::UserRole:
        return pathOf(item);
    default:
        return {};
    }
}

QVariant DatasetModel::headerData(int section, Qt::Orientation, int role) const
{
    if (role != Qt::DisplayRole)
        return {};
    return section == 0 ? tr("Name") : tr("Value");
}

// Other paths than those of rows may take long to evaluate, and no row continues them.
DatasetModel::Selection DatasetModel::rowAt(const QString &path) const
{
    // Lets through /a/b[2]/c[last()] and a[@xml:lang='de'], but not //a or count(/a).
    static const QRegularExpression form(uR"(^(/?[^/\[\]()]+(\[(\d+|last\(\)|(name\(\)|@xml:lang)='[^']*')\])*)+$)"_s);
    return form.match(path).hasMatch() ? select(path) : Selection();
}

QStringList DatasetModel::completions(const QString &typed) const
{
    constexpr int mostChecked = 200;
    const qsizetype slash = typed.lastIndexOf(u'/');
    QList<const Item *> candidates;
    // For "/Ro" the candidates are the first steps. For "/Root/Na" they are the children of
    // "/Root", provided that it selects exactly one node with a row.
    if (slash <= 0)
        candidates = firstSteps();
    else if (const Selection above = rowAt(typed.left(slash)); above.count == 1 && above.index.isValid())
        candidates = childrenOf(itemOf(above.index));
    QStringList paths;
    // The limit counts rows looked at, not matches, so a match further down is not offered.
    for (const Item *candidate : candidates.first(std::min<qsizetype>(mostChecked, candidates.size())))
        if (const QString path = pathOf(*candidate); path.startsWith(typed, Qt::CaseInsensitive))
            paths << path;
    return paths;
}

} // namespace GuiLib
