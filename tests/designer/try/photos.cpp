#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_view.h"
#include "designer/elements/element_catalogue.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/look.h"
#include "env/env_manager.h"

#include <QApplication>
#include <QDirIterator>
#include <QPainter>
#include <QTest>

using namespace Pictora;

namespace {

// All icons on one sheet, with their names.
QPixmap iconSheet(qreal density)
{
    const int columns = 16, cell = 76;
    QStringList names;
    QDirIterator files(":/icons", {"*.svg"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        names << files.next().mid(7).chopped(4);
    names.sort();
    QPixmap sheet(QSize(columns * cell, (int(names.size()) / columns + 1) * cell) * density);
    sheet.setDevicePixelRatio(density);
    sheet.fill(QGuiApplication::palette().color(QPalette::Window));
    QPainter painter(&sheet);
    QFont font = painter.font();
    font.setPointSizeF(6);
    painter.setFont(font);
    for (int i = 0; i < names.size(); ++i) {
        const QRect place(i % columns * cell, i / columns * cell, cell, cell);
        const int size = names[i].startsWith("elements/") ? 32 : 16;
        GuiLib::icon(names[i]).paint(&painter, QRect(place.center() - QPoint(size / 2, size / 2 + 8), QSize(size, size)));
        painter.drawText(place.adjusted(2, 0, -2, -8), Qt::AlignHCenter | Qt::AlignBottom, names[i].section('/', -1));
    }
    return sheet;
}

} // namespace

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    GuiLib::applyLook(application);
    const QString folder = application.arguments().value(1, ".");
    StandIn server(exampleFlows());
    OstrelConnection connection("Nevaro", {}, server.port());
    ElementCatalogue catalogue;
    FlowView view(server.flow("1"), {}, connection);
    ShownFlows shown;
    FlowDesignArea area(shown, catalogue, connection);
    area.resize(1280, 480);
    area.show();
    for (const bool dark : {false, true}) {
        GuiLib::setAppearance(dark ? GuiLib::Appearance::Dark : GuiLib::Appearance::Light);
        shown.show({&view});
        view.select({"6"});
        QTest::qWait(50);
        iconSheet(2).save(folder + (dark ? "/icons-dark.png" : "/icons-light.png"));
        area.grab().save(folder + (dark ? "/canvas-dark.png" : "/canvas-light.png"));
    }
    return 0;
}
