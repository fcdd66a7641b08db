#pragma once

#include <QString>

#include <memory>
#include <vector>

class QWidget;

// The shell's dialogs, filled with examples, by name.
std::vector<std::pair<QString, std::unique_ptr<QWidget>>> shellDialogs();
