#pragma once

#include <QPoint>
#include <QStringList>

#include <optional>

namespace Pictora {

class FlowView;

// Elements with the connections between them, and the values of one object for others of its kind.
struct FlowClipboard
{
    static void copyElements(const FlowView &view); // those selected
    static bool hasElements();
    static void pasteElements(FlowView &view, std::optional<QPoint> at = {}); // else 16 pixels further

    static void copyValues(const FlowView &view, const QString &id);
    static bool hasValuesFor(const FlowView &view, const QStringList &ids);
    static void pasteValues(FlowView &view, const QStringList &ids);
};

} // namespace Pictora
