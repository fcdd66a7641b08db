#pragma once

#include <memory>

class QWidget;

// One of each kind, to look at the style.
std::unique_ptr<QWidget> widgetGallery();
