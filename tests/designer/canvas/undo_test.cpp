// Edits of every kind in any order, undone and done again.
#include "corekit/flow/script_package.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/editor_table.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"

#include <gtest/gtest.h>

#include <QRandomGenerator>
#include <QRegularExpression>

#include <sys/stat.h>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::FlowObject;

namespace {

// What people have put into a flow. Folders are the server's, and the counters of the header only grow.
QString contentOf(const FlowView &view)
{
    // The \1 makes the closing tag match the opening one, and the white space before it goes too,
    // so that a counter which is missing on one side leaves no blank line as a difference.
    static const QRegularExpression counters(u"\\s*<(LastObjId|AutomanagedCounter)[^>]*>[^<]*</\\1>"_s);
    static const QRegularExpression folders(u" AutomanagedPath=\"[^\"]*\""_s);
    return view.flow()->toXmlString().remove(counters).remove(folders);
}

// As the server answers a submission.
void makeFolders(FlowView &view, QStringList &made)
{
    // The view's flow is frozen, so the folders are entered in a clone, which then replaces it.
    // This is no step on the undo stack. An id is noted again at each call, which does no harm to
    // expectFolders().
    const std::shared_ptr<ZECore::Flow> flow = view.flow()->clone();
    for (const FlowObject &object : flow->getFlowObjects()) {
        ZECore::FlowObjectField path = object.getField(u"Path"_s);
        if (path.isNull() || path.getValue() != "#automanaged#"_L1)
            continue;
        path.setProperty(u"AutomanagedPath"_s, u"/srv/"_s + object.getId());
        made << object.getId();
    }
    view.replaceFlow(flow->freeze());
}

void expectFolders(const FlowView &view, const QStringList &made)
{
    // Elements that are gone at this step, or whose path is no longer automanaged, are passed
    // over: only a folder that should still be known is asked for. contentOf() leaves these paths
    // out, so this is the only check that sees them.
    for (const QString &id : made) {
        const ZECore::FlowObjectField path = view.flow()->getFlowObject(id).getField(u"Path"_s);
        if (!path.isNull() && path.getValue() == "#automanaged#"_L1) {
            EXPECT_EQ(path.getProperty(u"AutomanagedPath"_s), u"/srv/"_s + id) << "its jobs would be forgotten";
        }
    }
}

std::string firstDifference(const QString &one, const QString &other)
{
    // Stops at the end of the shorter text if one is the beginning of the other. The excerpts
    // start 300 and 100 characters before the place, or at 0 if it lies nearer to the start: for
    // place 1000 they cover 700 to 1100 and 900 to 1100.
    const auto place = std::mismatch(one.begin(), one.end(), other.begin(), other.end()).first - one.begin();
    return (one.mid(std::max<qsizetype>(0, place - 300), 400) + u"\n instead of \n"_s +
            other.mid(std::max<qsizetype>(0, place - 100), 200))
        .toStdString();
}

// Somebody who tries everything.
class Player
{
public:
    // Each choice is drawn from this one generator, so the seed named in a failure tells which run
    // to repeat. The view is only referred to and must outlive the player.
    Player(FlowView &view, quint32 seed) : m_view(view), m_random(seed) {}

    void edit()
    {
        using Edit = void (Player::*)();
        // An edit listed more often is drawn more often: property() has 3 of the 16 places, add()
        // and connect() have 2 each.
        static const Edit edits[] = {&Player::add,   &Player::add,      &Player::connect,  &Player::connect,
                                     &Player::lead,  &Player::move,     &Player::nudge,    &Player::align,
                                     &Player::paste, &Player::property, &Player::property, &Player::property,
                                     &Player::bend,  &Player::remove,   &Player::reset,    &Player::pasteValues};
        (this->*edits[below(std::size(edits))])();
    }
    // From 0 to end - 1, and 0 for an empty range, which bounded() must not be given.
    int below(qsizetype end) { return end > 0 ? m_random.bounded(int(end)) : 0; }

private:
    QStringList ids(bool elements) const
    {
        QStringList ids;
        for (const FlowObject &object : m_view.flow()->getFlowObjects())
            if (isElement(object) == elements)
                ids << object.getId();
        return ids;
    }
    // Empty if the flow has no such object: below(0) is 0, and value() gives an empty string for
    // an index outside the list. The edits have to cope with such an id.
    QString any(bool element)
    {
        const QStringList all = ids(element);
        return all.value(below(all.size()));
    }
    void select(bool elements)
    {
        // One to three draws, in which the same object may come up twice.
        QStringList chosen;
        for (int count = 1 + below(3); count > 0; --count)
            chosen << any(elements);
        m_view.select(chosen);
    }
    QPoint anywhere() { return {below(1200), below(700)}; }
    bool chance() { return below(2); }

    void add()
    {
        const QList<ElementType> types = m_catalogue.elements();
        const QString type = types[below(types.size())].id;
        // Half of the time a connection is named along with the place, if there is one.
        edits::addElement(m_view, type, anywhere(), {}, chance() ? any(false) : QString());
    }
    // Both draws may give the same element, so joining an element to itself is tried as well.
    void connect() { edits::connectElements(m_view, any(true), any(true)); }
    void lead() { edits::relocateConnection(m_view, any(false), chance(), any(true), chance()); }
    // below(181) gives 0 to 180, hence a factor from -90 to 90 with both ends included.
    void bend() { edits::bendConnections(m_view, {any(false)}, below(181) - 90); }
    void move()
    {
        const QString id = any(true);
        edits::moveElements(m_view, {{id, anywhere()}}, connectionUnder(*m_view.flow(), id, {any(false)}));
    }
    void nudge()
    {
        select(true);
        // Runs one to three times, as the count goes down to 0 inclusive. Nudges in a row can join
        // into one step, which the test's bookkeeping has to allow for.
        for (int count = below(3); count >= 0; --count)
            edits::nudgeSelection(m_view, {1, -1});
    }
    void align()
    {
        select(true);
        edits::alignSelection(m_view, chance() ? Qt::Horizontal : Qt::Vertical);
    }
    void remove()
    {
        select(chance());
        edits::removeSelection(m_view);
    }
    void reset()
    {
        select(chance());
        edits::resetSelection(m_view);
    }
    void paste()
    {
        select(true);
        FlowClipboard::copyElements(m_view);
        FlowClipboard::pasteElements(m_view, chance() ? std::optional(anywhere()) : std::nullopt);
    }
    void pasteValues()
    {
        // The values come from the first of the chosen objects and go to all of them, itself
        // included, provided that the clipboard has something that suits them.
        select(chance());
        const QStringList chosen = m_view.selectedIds();
        if (!chosen.isEmpty())
            FlowClipboard::copyValues(m_view, chosen.first());
        if (FlowClipboard::hasValuesFor(m_view, chosen))
            FlowClipboard::pasteValues(m_view, chosen);
    }
    void property() // of one or several, or of the flow
    {
        // With nothing selected the properties are those of the flow; that happens once in eight
        // times on purpose, and also when select() finds nothing to choose.
        if (below(8) == 0)
            m_view.select({});
        else
            select(chance());
        // The rows are plain pointers, so the tree is held until the value has been entered.
        const auto tree = m_view.properties();
        const QList<GuiLib::IProperty *> rows = tree->children(true);
        if (rows.isEmpty())
            return;
        GuiLib::IProperty &row = *rows[below(rows.size())];
        const QStringList editors = row.editors();
        const QStringList choices = row.choices();
        const QString editor = editors[below(editors.size())];
        // Some editors stand for one fixed value, which is then entered as it is. Only where there
        // is none is a value made up to suit the type.
        QString value = GuiLib::fixedValue(editor, row.type());
        if (value.isEmpty()) {
            // Whatever is neither a choice nor a number gets text with < and &, which has to
            // survive being written as XML.
            if (row.isBool() || row.isEnum())
                value = choices[below(choices.size())];
            else if (row.type() == "number"_L1)
                value = QString::number(below(90));
            else
                value = u"Text <%1> & more"_s.arg(below(100));
        }
        row.enter({value, editor});
    }

    FlowView &m_view;
    QRandomGenerator m_random;
    ElementCatalogue m_catalogue;
};

// The canvas shows each object where a canvas opened just now does.
void expectSameCanvas(FlowView &view, OstrelConnection &connection)
{
    FlowView fresh(view.flow(), {}, connection);
    // The fresh view has no selection, so this one must have none either before rectangles and
    // items are compared.
    view.select({});
    for (const FlowObject &object : view.flow()->getFlowObjects()) {
        const FlowItem *shown = view.scene().flowItem(object.getId());
        const FlowItem *expected = fresh.scene().flowItem(object.getId());
        ASSERT_TRUE(shown && expected);
        EXPECT_EQ(shown->sceneBoundingRect(), expected->sceneBoundingRect()) << qPrintable(object.toXmlString());
    }
    // The loop visits only objects of the flow; the count also finds items left behind by objects
    // that are gone.
    EXPECT_EQ(view.scene().items().size(), fresh.scene().items().size());
}

} // namespace

TEST(Undo, EveryStepComesBackAsItWas)
{
    // The variable allows longer runs. Unset, zero or not a number, it reads as 0, and 70 is
    // taken.
    const int edits = qEnvironmentVariableIntValue("NEVARO_EDITS") ?: 70;
    for (quint32 seed = 1; seed <= 3; ++seed) {
        StandIn server(exampleFlows());
        OstrelConnection connection;
        FlowView view(server.flow(u"1"_s), {}, connection);
        view.scene();
        Player player(view, seed);
        QUndoStack &stack = view.undoStack();
        // the flow after each step; elements with folders
        QStringList steps{contentOf(view)};
        QStringList made;
        // steps[i] is the content when the stack's index is i, with steps[0] the flow as opened.
        // An ASSERT leaves only this lambda, so the callers wrap it in ASSERT_NO_FATAL_FAILURE to
        // end the test.
        const auto expectStep = [&](const char *way) {
            const QString now = contentOf(view);
            const QString expected = steps[stack.index()];
            ASSERT_TRUE(now == expected) << way << ' ' << stack.index() << ", next is " << qPrintable(stack.text(stack.index()))
                                         << ", seed " << seed << ": " << firstDifference(now, expected);
            expectFolders(view, made);
        };
        for (int count = 0; count < edits; ++count) {
            if (player.below(10) == 0)
                makeFolders(view, made);
            player.edit();
            // A pushed step discards what could be redone, so if redoing is still possible nothing
            // was pushed and steps stays valid.
            if (!stack.canRedo()) { // else the edit had no effect
                // Drops the entries of the discarded steps. After a push to index 3, entries 0 to
                // 2 stay and the new content becomes entry 3. If the edit joined the step before
                // it, the index stays at 3 and the old entry 3 is replaced.
                steps.resize(stack.index());
                steps << contentOf(view);
            }
            // Once in eight times up to four steps are undone and left so, which lets the next
            // edit start from the middle of the stack.
            for (int back = player.below(8) == 0 ? player.below(5) : 0; back > 0 && stack.canUndo(); --back) {
                stack.undo();
                ASSERT_NO_FATAL_FAILURE(expectStep("undone to"));
            }
        }
        // Many edits may have no effect; with 70 of them at least 12 steps must remain, or the
        // walk below would prove little.
        EXPECT_GT(stack.count(), edits / 6);
        while (stack.canUndo()) {
            stack.undo();
            ASSERT_NO_FATAL_FAILURE(expectStep("undone to"));
        }
        expectSameCanvas(view, connection);
        while (stack.canRedo()) {
            stack.redo();
            ASSERT_NO_FATAL_FAILURE(expectStep("done to"));
        }
        expectSameCanvas(view, connection);
    }
}

TEST(Undo, StepsThatJoinKeepTheFoldersMadeBetweenThem)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    OstrelConnection connection;
    FlowView view(server.flow(u"1"_s), {}, connection);
    view.select({view.flow()->getFlowObjects().first().getId()});
    QStringList made;
    // The second nudge may join this step, whose earlier state was taken before the folders
    // existed. Undoing it must move the element back without bringing back that state's lack of
    // folders.
    edits::nudgeSelection(view, {1, 0});
    makeFolders(view, made);
    edits::nudgeSelection(view, {1, 0});
    while (view.undoStack().canUndo())
        view.undoStack().undo();
    expectFolders(view, made);
}

// The id of an element that was drawn and undone may count as used when it comes back.
TEST(Undo, AnElementToWhichTheServerHasGivenAnotherIdGoesAndComesBackOnce)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    OstrelConnection connection;
    FlowView view(server.flow(u"1"_s), {}, connection);
    const QString before = contentOf(view);
    const QString added = edits::addElement(view, u"Folder"_s, {400, 100});
    const QString line = edits::connectElements(view, view.flow()->getFlowObjects().first().getId(), added);
    edits::moveElements(view, {{added, {500, 100}}});
    // Only the move is undone, so the element and its connection are still there when the server's
    // answer arrives, and the move waits to be redone.
    view.undoStack().undo();
    const std::shared_ptr<ZECore::Flow> answer = view.flow()->clone();
    // The id, the end of the connection that refers to it and the counter change together, so that
    // the answer is a consistent flow.
    answer->getFlowObject(added).setProperty(u"Id"_s, u"99"_s);
    answer->getFlowObject(line).setDestinationId(u"99"_s);
    answer->getHeader().getField(u"LastObjId"_s).setValue(u"99"_s);
    view.replaceFlow(answer->freeze());

    // The move was recorded under the old id and must now find the element as 99.
    view.undoStack().redo();
    const QString after = contentOf(view);
    EXPECT_EQ(view.flow()->getFlowObject(u"99"_s).getFieldAsInt(u"Xpos"_s), 500);
    EXPECT_EQ(view.flow()->getFlowObject(line).destinationId(), "99");
    // This also undoes the drawing itself, which must take away the element under its new id.
    // Redone, it must come back as 99 with its connection, since the content is compared with that
    // from after the answer.
    while (view.undoStack().canUndo())
        view.undoStack().undo();
    EXPECT_EQ(contentOf(view), before);
    while (view.undoStack().canRedo())
        view.undoStack().redo();
    EXPECT_EQ(contentOf(view), after);
}

// As in a flow in which somebody has copied the lines of an element with a text editor.
TEST(Undo, AnotherIdGoesToOneElementOnlyWhenTwoHaveTheSameBirthMark)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    OstrelConnection connection;
    const std::shared_ptr<ZECore::Flow> drawn = server.flow(u"1"_s)->clone();
    // Both folders and the connection now carry the same mark, so the mark alone can't tell which
    // of them became 99.
    for (FlowObject object : drawn->getFlowObjects())
        object.setProperty(u"BirthMark"_s, u"same"_s);
    FlowView view(drawn->freeze(), {}, connection);
    const FlowObject line = view.flow()->getFlowObjects(u"Filter"_s).first();
    edits::moveElements(view, {{line.destinationId(), {500, 100}}});
    const std::shared_ptr<ZECore::Flow> answer = view.flow()->clone();
    answer->getFlowObject(line.destinationId()).setProperty(u"Id"_s, u"99"_s);
    answer->getFlowObject(line.getId()).setDestinationId(u"99"_s);
    view.replaceFlow(answer->freeze());
    view.undoStack().undo();
    // Undoing the move must neither drop nor double an object, and the connection must still start
    // at the folder whose id was not changed.
    EXPECT_EQ(view.flow()->getFlowObjects().size(), drawn->getFlowObjects().size());
    EXPECT_EQ(view.flow()->getFlowObject(line.getId()).sourceId(), line.sourceId());
}

TEST(Undo, AScriptPackageBringsItsFieldsAndTakesThemAlong)
{
    const QTemporaryDir folder;
    const QTemporaryDir store;
    const QString package = folder.filePath(u"Sort.sscript"_s);
    const QString declaration = uR"(<Object><ElementFields><Name Editor="hide">Sort</Name>
 <ConnectionType Editor="hide">Move</ConnectionType><Limit Editor="inline;sltextwithvar">7</Limit>
</ElementFields><ConnectionFields><Sorted Type="bool" Editor="inline">Yes</Sorted></ConnectionFields></Object>)"_s;
    const QString stored = store.filePath(u"Sort 3.sscript"_s);
    ASSERT_TRUE(ZECore::ScriptPackageManager::create(stored, declaration, u"function jobArrived(s, job) {}"_s, true, {}));
    // The element is given the path of the link, while the package lies in another folder under
    // another name.
    ASSERT_TRUE(QFile::link(stored, package));
    ASSERT_EQ(::chmod(QFile::encodeName(folder.path()), ACCESSPERMS), 0); // Anybody may have made the link.
    StandIn server({twoFolders(u"Jobs"_s)});
    OstrelConnection connection;
    FlowView view(server.flow(u"1"_s), {}, connection);
    const QString id = edits::addElement(view, u"ScriptElement"_s, {64, 256});
    const auto limit = [&] { return view.flow()->getFlowObject(id).getFieldAsString(u"Limit"_s); };

    // The first choice of the package adds its fields, Limit with 7 among them. The same choice
    // after the edit must keep both the 9 and the editor it was entered with.
    edits::changeFields(view, {id}, {{u"ScriptPackage"_s, package, {}}});
    edits::changeFields(view, {id}, {{u"Limit"_s, u"9"_s, u"sltextwithvar"_s}});
    edits::changeFields(view, {id}, {{u"ScriptPackage"_s, package, {}}});
    EXPECT_EQ(view.flow()->getFlowObject(id).getField(u"Limit"_s).getSubType(), "sltextwithvar")
        << "or it is no longer evaluated";
    view.select({id});
    edits::resetSelection(view);
    EXPECT_EQ(limit(), "7") << "as the package says; the package itself stays";
    view.undoStack().undo();
    EXPECT_EQ(limit(), "9");
    // Renames the link, so the path held by the element leads nowhere.
    ASSERT_TRUE(QFile::rename(package, package + u".away"_s));
    edits::changeFields(view, {id}, {{u"ScriptPackage"_s, package, {}}});
    EXPECT_EQ(limit(), "9") << "a package that can't be read now takes nothing away";
    // Two undos take back the 9 and then the package with its fields. They suffice only because
    // choosing the same package again added no steps of its own.
    view.undoStack().undo();
    view.undoStack().undo();
    EXPECT_FALSE(view.flow()->getFlowObject(id).hasField(u"Limit"_s));
}

TEST(Undo, AnEditedPackageSaysAnewWhatCanBeConnected)
{
    const QTemporaryDir folder;
    const QString package = folder.filePath(u"Sort.sscript"_s);
    StandIn server({twoFolders(u"Jobs"_s)});
    OstrelConnection connection;
    FlowView view(server.flow(u"1"_s), {}, connection);
    const QString id = edits::addElement(view, u"ScriptElement"_s, {64, 256});
    const QList<FlowObject> folders = view.flow()->getFlowObjects(ZECore::ElementType::Folder);
    // The second round writes another declaration to the same path, so the package must be read
    // again although the field's value doesn't change.
    for (const QString &ways : {u"One"_s, u"Unlimited"_s}) {
        const QString declaration = u"<Object><ElementFields><Name>Sort</Name><ConnectionType>Move</ConnectionType>"
                                    "<OutgoingConnections>%1</OutgoingConnections></ElementFields></Object>"_s.arg(ways);
        ASSERT_TRUE(ZECore::ScriptPackageManager::create(package, declaration, u"function jobArrived(s, job) {}"_s, true, {}));
        edits::changeFields(view, {id}, {{u"ScriptPackage"_s, package, {}}});
        // With One, the second folder is refused. With Unlimited, the connection from the first
        // round is still there and is not doubled, so the count is one for each folder.
        for (const FlowObject &target : folders)
            edits::connectElements(view, id, target.getId());
        EXPECT_EQ(view.flow()->getOutgoingConnections(id).size(), ways == "One"_L1 ? 1 : folders.size());
    }
}
