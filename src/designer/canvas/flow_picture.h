#pragma once

#include <QPixmap>

class QPrinter;

namespace Pictora {

class FlowView;

// A flow as a picture, shrunk to fit and never enlarged.
QPixmap thumbnailOf(FlowView &view, const QSize &size, qreal density);

// Prints one page, in light colours and without the selection.
[[nodiscard]] bool printFlow(FlowView &view, QPrinter &printer);

} // namespace Pictora
