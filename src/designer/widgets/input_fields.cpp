#include "designer/widgets/input_fields.h"

#include "designer/widgets/tones.h"

void GuiLib::markRefused(QWidget &input, bool isRefused)
{
    QPalette colours;
    if (isRefused)
        colours.setColor(QPalette::Base, tone(Tone::RefusedInput));
    input.setPalette(colours);
}
