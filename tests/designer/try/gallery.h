#pragma once

#include <memory>

class QWidget;

// One widget of each kind, for a look at the style.
std::unique_ptr<QWidget> widgetGallery();
