#pragma once

#include <memory>

class QWidget;

std::unique_ptr<QWidget> widgetGallery(); // one of each kind, to look at the style
