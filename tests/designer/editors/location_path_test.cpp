#include "designer/editors/editing.h"
#include "designer/editors/location_path_dialog.h"
#include "designer/editors/xml_model.h"
#include "designer/editors/xmp_model.h"
#include "designer/wizard/flow_wizard.h"
#include "support/files.h"

#include <QListWidget>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QToolButton>

using namespace Qt::StringLiterals;
using namespace GuiLib;
using namespace user;

namespace {

ZECore::SDocument documentOf(const QByteArray &bytes)
{
    ZECore::SDocument document;
    EXPECT_TRUE(document.setContent(bytes));
    return document;
}

// "path=value" for each row that has a value. Every path must lead back to its row.
QStringList valuesBelow(const DatasetModel &model, const QModelIndex &parent = {})
{
    QStringList values;
    for (int row = 0; row < model.rowCount(parent); ++row) {
        const QModelIndex index = model.index(row, 0, parent);
        if (const QString path = index.data(Qt::UserRole).toString(); !path.isEmpty()) {
            const DatasetModel::Selection selection = model.select(path);
            EXPECT_TRUE(selection.count == 1 && selection.index == index) << path;
            if (!model.hasChildren(index))
                values << path + u'=' + selection.value;
        }
        values << valuesBelow(model, index);
    }
    return values;
}

std::shared_ptr<SampleOwner> ownerOf(const QByteArray &xml, const QString &error = {})
{
    auto owner = std::make_shared<SampleOwner>();
    owner->datasets = {{u"Order"_s, u"XML"_s, xml, error}};
    return owner;
}

} // namespace

TEST(LocationPath, EveryRowHasAPathThatLeadsBackToIt)
{
    EXPECT_EQ(valuesBelow(XMPModel(documentOf(sampleXmp))).join(u' '),
              "xmp:CreatorTool=Layout 7 dc:format=image/jpeg dc:creator/*[1]=Anna dc:creator/*[2]=Bert <b> "
              "dc:title/*[@xml:lang='x-default']=Spring dc:title/*[@xml:lang='en']=Spring "
              "dc:title/*[@xml:lang='de']=Lenz xmpTPg:MaxPageSize/stDim:unit=mm "
              "xmpTPg:MaxPageSize/stDim:w=210 shop:Inks/*[1]/shop:Name=Cyan shop:Price=12");
    EXPECT_EQ(valuesBelow(XmlModel(documentOf(sampleXml), false, false)).join(u' '),
              "/order/@id=7 /order/@xml:lang=en /order/client=Ads & Co /order/items/i[1]=a /order/items/i[2]/@kind=x>y "
              "/order/*[name()='p:note']/@*[name()='p:by']=me /order/*[name()='size']/*[name()='w']=210");
    EXPECT_EQ(valuesBelow(XmlModel(documentOf(sampleJdf), true, true)).last(),
              "/jdf:JDF/jdf:ResourcePool/jdf:Media[2]/@Weight=170");
    const XMPModel xmp(documentOf(sampleXmp));
    EXPECT_EQ(xmp.completions(u"dc:cr"_s), QStringList(u"dc:creator"_s));
    EXPECT_EQ(xmp.select(u"dc:creator/*[last()]"_s).value, "Bert <b>");
    for (const char *path : {"dc:creator/*[0]", "dc:creator/*[]", "dc:creator/[1]", "*[1]", "/", "dc:format/*[1]"})
        EXPECT_EQ(xmp.select(QLatin1String(path)).count, 0) << path;
}

TEST(LocationPath, IsAcceptedOnlyForOneNodeThatSuitsTheType)
{
    const struct
    {
        const char *path;
        const char *type;
        const char *error;
    } cases[] = {
        {"/order/client", "Text", ""},
        {"/order/nothing", "Text", "There is no selected node"},
        {"/order/items", "Text", "The selected node is uncompatible"},
        {"/order/items", "TextIndexed", ""},
        {"//i", "Text", "There are 2 selected nodes"},
        {"/order", "Text", "The selected node is unavailable"},
        {"count(//*)", "Integer", ""},
        {"count(//*", "Integer", "This is not a valid XPath expression"},
    };
    for (const auto &[path, type, error] : cases) {
        LocationPathDialog dialog(std::make_shared<SampleOwner>(),
                                  {u"Order"_s, u"XML"_s, QLatin1String(path), QLatin1String(type)}, nullptr);
        dialog.show();
        ASSERT_TRUE(waitFor([&] { return canPressOk(dialog) || !textOf(dialog, "error").isEmpty(); })) << path;
        EXPECT_EQ(canPressOk(dialog), !*error) << path;
        EXPECT_EQ(textOf(dialog, "error").left(qstrlen(error)), error) << path;
    }
}

TEST(LocationPath, AcceptsWhatIsTypedBeforeTheFirstVerdict)
{
    LocationPathDialog dialog(std::make_shared<SampleOwner>(), {u"Order"_s, u"XML"_s, u"/order/client"_s, u"Integer"_s}, nullptr);
    dialog.show();
    ASSERT_TRUE(waitFor([&] { return button(dialog, u"XPath expression"_s).isEnabled(); }));
    press(dialog, u"XPath expression"_s);
    auto &path = shown<QLineEdit>(dialog, "path");
    ASSERT_TRUE(waitFor([&] { return path.actions().first()->isEnabled(); }));
    path.setText(u"count(//*)"_s);
    dialog.accept();
    EXPECT_TRUE(waitFor([&] { return dialog.result() == QDialog::Accepted; }));
}

TEST(ChoiceLists, AClickBesideTheRowsUnmarksNone)
{
    LocationPathDialog dialog(ownerOf(sampleXml), {u"Order"_s, u"XML"_s, u"/order/client"_s, u"Text"_s}, nullptr);
    Pictora::FlowWizard wizard(nullptr);
    for (const auto &[window, name] : {std::pair<QWidget *, const char *>(&dialog, "datasets"), {&wizard, "starts"}}) {
        window->show();
        auto &list = shown<QListWidget>(*window, name);
        ASSERT_TRUE(waitFor([&] { return list.isEnabled() && list.selectedItems().size() == 1; })) << name;
        const QPoint beside = list.viewport()->rect().bottomLeft();
        ASSERT_FALSE(list.itemAt(beside)) << name;
        QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, beside);
        EXPECT_EQ(list.selectedItems().size(), 1) << name;
    }
}

TEST(LocationPath, TheTextMarksTheNodeItselfAndStepsThroughItsSiblings)
{
    LocationPathDialog dialog(std::make_shared<SampleOwner>(), {u"Order"_s, u"XML"_s, u"//i[1]"_s, u"Text"_s}, nullptr);
    dialog.show();
    press(dialog, u"XPath expression"_s);
    const auto marked = [&] { return dialog.findChild<QPlainTextEdit *>()->extraSelections().value(0).cursor.selectedText(); };
    ASSERT_TRUE(waitFor([&] { return textOf(dialog, "position") == "1/2"_L1; }));
    press(dialog, u"Auto-indent"_s); // which is on at first
    shown<QToolButton>(dialog, "next").click();
    EXPECT_TRUE(waitFor([&] { return marked() == "<i kind='x>y'>"_L1; })) << marked();
    EXPECT_EQ(dialog.location().path, "/order/items/i[2]");
    press(dialog, u"Auto-indent"_s);
    type(dialog, "path", u"//@kind"_s);
    EXPECT_TRUE(waitFor([&] { return marked() == R"(kind="x&gt;y")"_L1; }));
}

TEST(LocationPath, OffersExpressionsThatComputeSomethingFromTheNode)
{
    const XmlModel xml(documentOf(sampleXml), false, false);
    QStringList computed;
    for (const QString &expression : xml.expressions(u"/order/items/i[2]"_s))
        computed << expression + u'=' + xml.select(expression).value;
    EXPECT_EQ(computed.join(u' '), "count(//*)=8 count(//i)=2 count(/order/items/i)=2 boolean(/order/items/i[2])=true");
    EXPECT_EQ(xml.expressions(u"count(//*)"_s), QStringList(u"count(//*)"_s));
    const XmlModel jdf(documentOf(sampleJdf), true, true);
    const QString sum = jdf.expressions(u"/jdf:JDF/jdf:ResourcePool/jdf:Media[2]/@Weight"_s).value(3);
    EXPECT_EQ(sum + u'=' + jdf.select(sum).value, "sum(/jdf:JDF/jdf:ResourcePool/jdf:Media/@Weight)=250");
}

TEST(LocationPath, TellsOfDatasetsThatCannotBeUsedAndReadsNoOtherFile)
{
    const QTemporaryDir folder;
    writeFile(folder.filePath(u"secret"_s), "secret");
    const QByteArray external = "<!DOCTYPE a [<!ENTITY e SYSTEM '" + folder.filePath(u"secret"_s).toUtf8() + "'>]><a>&e;</a>";
    const std::tuple<std::shared_ptr<IPropertyParent>, const char *, QString> cases[] = {
        {nullptr, "emptyText", u"There is no available sample job(s)"_s},
        {ownerOf({}, u"Permission denied"_s), "emptyText", u"Permission denied"_s},
        {ownerOf("<a><b></a>"), "emptyText", u"Can't parse source xml"_s},
        {ownerOf(external), "pathValue", u"&e;"_s},
    };
    for (const auto &each : cases) {
        LocationPathDialog dialog(std::get<0>(each), {{}, {}, u"/a"_s, u"Text"_s}, nullptr);
        dialog.show();
        EXPECT_TRUE(waitFor([&] { return textOf(dialog, std::get<1>(each)) == std::get<2>(each); }))
            << std::get<2>(each).toStdString();
        EXPECT_EQ(canPressOk(dialog), std::get<2>(each) == "&e;"_L1);
    }
}

TEST(LocationPath, FindsTheLastNodeOfALargeDataset)
{
    const QByteArray item = "<item id='1'>" + QByteArray(80, 'x') + "</item>";
    const auto owner = ownerOf("<a>" + item.repeated(100'000) + "<last>end</last></a>");
    LocationPathDialog dialog(owner, {{}, {}, u"/a/last"_s, u"Text"_s}, nullptr);
    dialog.show();
    EXPECT_TRUE(waitFor([&] { return textOf(dialog, "pathValue") == "end"_L1; }));
}
