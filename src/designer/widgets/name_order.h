#pragma once

#include <QCollator>

namespace GuiLib {

// The order in which people look for names: by the rules of their language, without regard to case, and 10 after 9.
const QCollator &nameOrder();

} // namespace GuiLib
