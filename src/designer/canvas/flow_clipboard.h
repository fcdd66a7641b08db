#pragma once

#include <QPoint>
#include <QStringList>

#include <optional>

namespace Pictora {

class FlowView;

// Elements with the connections between them, and the values of one object for others of its kind.
struct FlowClipboard
{
    // Copies the selected elements.
    static void copyElements(const FlowView &view);

    static bool hasElements();

    // Without a position, the copies go below their originals and what else is there.
    static void pasteElements(FlowView &view, std::optional<QPoint> at = {});

    static void copyValues(const FlowView &view, const QString &id);
    static bool hasValuesFor(const FlowView &view, const QStringList &ids);
    static void pasteValues(FlowView &view, const QStringList &ids);
};

} // namespace Pictora
