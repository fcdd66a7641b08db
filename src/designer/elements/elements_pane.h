#pragma once

#include "designer/elements/element_catalogue.h"

#include <QWidget>

class OstrelConnection;
class ServerOperationDialog;

namespace Pictora {

class ElementsPane : public QWidget
{
public:
    ElementsPane(ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog);
};

} // namespace Pictora
