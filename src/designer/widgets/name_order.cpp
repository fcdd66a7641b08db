/*
 * Sets up one collator on the first call and hands out that same object afterwards, so a later
 * change of the default locale does not reach it.
 */
#include "designer/widgets/name_order.h"

namespace GuiLib {

const QCollator &nameOrder()
{
    static const QCollator collator = [] {
        const QLocale ours;
        QCollator natural(ours.language() == QLocale::C ? QLocale(QLocale::English) : ours); // "C" knows no numbers
        natural.setNumericMode(true);
        natural.setCaseSensitivity(Qt::CaseInsensitive);
        return natural;
    }();
    return collator;
}

} // namespace GuiLib
