#pragma once

#include <QString>

#include <memory>
#include <vector>

class QWidget;

// With something in them, by name.
std::vector<std::pair<QString, std::unique_ptr<QWidget>>> shellDialogs();
