#pragma once

#include <QString>

#include <memory>
#include <vector>

class QWidget;

std::vector<std::pair<QString, std::unique_ptr<QWidget>>> shellDialogs(); // with something in them, by name
