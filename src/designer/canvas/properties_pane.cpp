/*
 * Shows the properties of what is selected, with a head that names it and a warning below. Signals
 * of the shown flows, the current view and the edited rows lead to update(), which puts off the
 * work to the event loop, so that many signals give one showSelection(). That commits a typed
 * value while the old rows are still there, then chooses between a group, a view or nothing and
 * fills the explorer, the head and the warning. m_subject remembers whose rows are shown, and
 * m_view owns the connections to the present view.
 */
#include "designer/canvas/properties_pane.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "designer/canvas/flow_view.h"
#include "designer/editors/property_editor.h"
#include "designer/elements/element_pictures.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/properties_explorer.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QTextDocument>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::space;
using GuiLib::Tone;
using ZECore::FlowObject;
using ZECore::XMLKey;

namespace Pictora {

namespace {

// Cuts its text in a narrow pane.
class NarrowLabel : public QLabel
{
public:
    // A width of 0 keeps a long name from widening the pane; the height stays that of the text.
    QSize sizeHint() const override { return {0, QLabel::sizeHint().height()}; }
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        painter.setPen(palette().color(foregroundRole()));
        painter.drawText(rect(), Qt::AlignVCenter, fontMetrics().elidedText(text(), Qt::ElideRight, width()));
    }
};

constexpr int mostWarningLines = 4;

// Where the line wraps, it goes on below its first word and not below its dash.
QString hangingLine(const QString &line, const QFontMetrics &metrics)
{
    const auto isWord = [](QChar letter) { return letter != u' ' && letter != u'-'; };
    const qsizetype start = std::ranges::find_if(line, isWord) - line.begin();
    // Both values are put in by one arg() call, so that a %1 in the text stays as it is; escaping
    // keeps its markup from being read.
    return u"<div style='white-space:pre-wrap; margin-left:%1px; text-indent:-%1px'>%2</div>"_s.arg(
        QString::number(metrics.horizontalAdvance(line.left(start))), line.toHtmlEscaped());
}

// True when the server or a script has said what is wrong. Until then an element is only not finished.
bool isRefused(const FlowView &view, const QStringList &ids)
{
    return ids.isEmpty() ||
           std::ranges::any_of(ids, [&view](const QString &id) { return !view.validator().messagesOf(id).isEmpty(); });
}

// What to do next with a new element, in one line. Empty when a value is wrong rather than missing, which needs an explanation.
QString hintFor(const FlowObject &object)
{
    // The finding under TYPE stands for a missing connection. It is taken out first, so the loop
    // does not treat it as a field.
    QMap<QString, QString> findings = FlowObjectChecker::validateElement(object);
    const bool lacksConnection = findings.remove(XMLKey::TYPE) > 0;
    QStringList labels;
    for (const ZECore::FlowObjectField &field : object.getFields()) {
        if (!findings.contains(field.getName()))
            continue;
        // One filled field with a finding is enough to give up the hint; warningOf() then shows
        // the longer text.
        if (isFilled(field))
            return {};
        labels << labelToFillIn(object, field);
    }
    labels.removeAll(QString());
    // A missing connection goes before missing values, and the labels are then left out.
    if (lacksConnection)
        return PropertiesPane::tr("Connect something to it.");
    return labels.isEmpty() ? QString() : PropertiesPane::tr("Still to be filled in: %1").arg(labels.join(u", "_s));
}

// What is wrong with the one selected object, or with the flow when nothing is selected.
QString warningOf(const FlowView &view, const QStringList &ids)
{
    if (ids.isEmpty())
        return problemLines(*view.flow(), view.validator()).join(u'\n');
    if (ids.size() > 1)
        return {};
    const FlowObject object = view.flow()->getFlowObject(ids.first());
    const QString hint = isRefused(view, ids) ? QString() : hintFor(object);
    // Leaves out the first line of the warning: of three lines the last two stay, and a text of
    // one line becomes empty.
    return hint.isEmpty() ? warningText(object, view.validator()).section(u'\n', 1) : hint;
}

QString kindOfElement(const FlowObject &element)
{
    const QString type = element.getType();
    const QString name = ZECore::FlowStaticInfoManager::instance().getStaticObject(type).getName();
    return GuiLib::translateWithContext("ElementName", name.isEmpty() ? type : name);
}

} // namespace

// The window is asked for when an editor is run, since the pane may not have its final window yet
// while it is built.
PropertiesPane::PropertiesPane(ShownFlows &shown, GroupProperties group, QWidget *parent)
    : QWidget(parent), m_shown(shown), m_group(std::move(group)), m_picture(new QLabel), m_name(new NarrowLabel),
      m_kind(new NarrowLabel), m_warning(new QLabel),
      m_explorer(new GuiLib::PropertiesExplorer(
          [this](const GuiLib::EditorRequest &request) { return GuiLib::runPropertyEditor(*window(), request); }))
{
    auto *content = new QWidget;
    m_frame = new GuiLib::PaneFrame(content);
    for (QLabel *label : {m_name, m_kind})
        label->setTextFormat(Qt::PlainText);
    QFont strong = m_name->font();
    strong.setWeight(QFont::DemiBold);
    m_name->setFont(strong);
    m_name->setObjectName(u"selectedName"_s);
    m_kind->setObjectName(u"selectedKind"_s);
    m_kind->setForegroundRole(QPalette::PlaceholderText);

    auto *texts = new QVBoxLayout;
    texts->setSpacing(0);
    texts->addWidget(m_name);
    texts->addWidget(m_kind);
    auto *head = new QHBoxLayout;
    head->setContentsMargins(space(2), space(1), space(2), space(2));
    head->setSpacing(space(2));
    head->addWidget(m_picture);
    head->addLayout(texts, 1);
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addLayout(head);
    m_warning->setObjectName(u"warning"_s);
    m_warning->setTextFormat(Qt::RichText);
    m_warning->setWordWrap(true);
    m_warning->setMargin(space(2));
    m_warning->setAutoFillBackground(true);
    // The text has no say in the width, so a long warning wraps and does not widen the pane.
    m_warning->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_warning->hide();
    column->addWidget(m_explorer, 1);
    column->addWidget(m_warning); // Below the rows, which must not move under the mouse when a value has made it shorter.
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);

    connect(m_explorer, &GuiLib::PropertiesExplorer::left, this, &PropertiesPane::left);
    connect(&shown, &ShownFlows::changed, this, &PropertiesPane::watch);
    connect(&shown, &ShownFlows::picked, this, &PropertiesPane::watch);
    watch();
}

void PropertiesPane::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Escape)
        return QWidget::keyPressEvent(event);
    emit left();
}

void PropertiesPane::watch()
{
    // Drops the connections to the former view before new ones are made, and also when none
    // follows.
    m_view.reset();
    if (FlowView *view = m_shown.inHand()) {
        m_view = std::make_unique<QObject>();
        connect(view, &FlowView::selectionChanged, m_view.get(), [this] { update(); });
        connect(view, &FlowView::flowChanged, m_view.get(), [this] { update(); });
        connect(view, &FlowView::stateChanged, m_view.get(), [this] { update(); });
    }
    update();
}

// Hides QWidget::update(), so a call in this class reads the selection again and does not just
// repaint. With the flag, three signals before the next turn of the event loop give one run. The
// delay also lets a propertyChanged signal end before the collection that sent it is replaced.
void PropertiesPane::update()
{
    if (!m_isDue)
        QTimer::singleShot(0, this, &PropertiesPane::showSelection);
    m_isDue = true;
}

void PropertiesPane::showSelection()
{
    // Cleared at the start, so that a change made by commit() below can ask for another run.
    m_isDue = false;
    FlowView *view = m_shown.inHand();
    const QStringList ids = view ? view->selectedIds() : QStringList();
    // Flow F with a and b selected gives F, a, b. The flow id makes a change of flow count even
    // when nothing is selected in either.
    const QStringList subject = (view ? QStringList(view->flowId()) : QStringList()) + ids;
    // A typed value belongs to what was selected while it was typed, and the keys that follow must not change what comes now.
    if (subject != m_subject && m_explorer->commit())
        setFocus();
    m_subject = subject;
    // A group is shown when no object is selected and the callback returns one; otherwise the flow
    // follows.
    if (auto group = m_group && ids.isEmpty() ? m_group() : nullptr) {
        m_frame->setEmptyText({});
        // A flow shown before may have left the rows read-only.
        m_explorer->setReadOnly(false);
        showWarning({}, false);
        describe(GuiLib::icon(u"folder"_s), group->name(), tr("Group"));
        return m_explorer->showProperties(std::move(group));
    }
    std::unique_ptr<GuiLib::PropertyCollection> properties = view ? view->properties() : nullptr;
    // Has to come before the collection is moved into the explorer.
    m_frame->setEmptyText(whyEmpty(properties.get(), int(ids.size())));
    // After an edit the rows are read again, since the value may have been refused or corrected.
    if (properties)
        connect(properties.get(), &GuiLib::PropertyCollection::propertyChanged, this, &PropertiesPane::update);
    m_explorer->setPatient(view && !isRefused(*view, ids));
    m_explorer->showProperties(std::move(properties));
    if (!view)
        return;
    m_explorer->setReadOnly(!view->isEditable());
    // The head comes before the state, which is added to the text that describe() sets: kind K and
    // state S give "K · S". With nothing selected the state stands alone.
    describe(*view, ids);
    if (const ShownState state = view->shownState(); view->isActive() || view->isLocked()) {
        const QString stateText = textOf(view->isActive() ? state : ShownState::Locked);
        m_kind->setText(ids.isEmpty() ? stateText : m_kind->text() + u" · "_s + stateText);
        m_kind->setToolTip(view->whyNotEditable());
    }
    showWarning(warningOf(*view, ids), isRefused(*view, ids));
}

// The sentence in the place of properties that nobody can see. Empty when there are some.
QString PropertiesPane::whyEmpty(const GuiLib::PropertyCollection *properties, int selected) const
{
    if (properties)
        return selected > 1 && properties->children(true).isEmpty()
                   ? tr("%n objects are selected. They have no property in common.", nullptr, selected)
                   : QString();
    const int flows = int(m_shown.flows().size());
    return flows > 1 ? tr("%n flows are selected.", nullptr, flows) : tr("Nothing is selected.");
}

// The tool tip has all of a long text.
void PropertiesPane::showWarning(const QString &text, bool isProblem)
{
    QStringList lines = text.split(u'\n');
    // Of six lines the first four stay, and the fourth gets the ellipsis.
    if (lines.size() > mostWarningLines) {
        lines.resize(mostWarningLines);
        lines.last() += u" …"_s;
    }
    QString shown;
    for (const QString &line : std::as_const(lines))
        shown += hangingLine(line, fontMetrics());
    QPalette colours;
    colours.setColor(QPalette::Window, GuiLib::tone(isProblem ? Tone::ProblemGround : Tone::WarningGround));
    colours.setColor(QPalette::WindowText, GuiLib::tone(isProblem ? Tone::Problem : Tone::WarningText));
    m_warning->setPalette(colours);
    m_warning->setText(shown);
    m_warning->setToolTip(Qt::convertFromPlainText(text));
    // Splitting an empty text still gives one line, so the text itself decides.
    m_warning->setHidden(text.isEmpty());
}

void PropertiesPane::describe(const FlowView &view, const QStringList &ids)
{
    if (ids.isEmpty())
        return describe(GuiLib::icon(u"flow"_s), view.flowName(), tr("Flow"));
    const int count = int(ids.size());
    // The first id stands for the rest, as a selection does not mix elements with connections.
    const FlowObject first = view.flow()->getFlowObject(ids.first());
    if (isElement(first)) {
        const bool isOneKind = std::all_of(ids.begin(), ids.end(), [&](const QString &id) {
            return view.flow()->getFlowObject(id).getType() == first.getType();
        });
        // Three elements of one type get its picture, "3 elements" and the kind; with mixed types
        // the picture is a general one and the kind says so.
        return describe(isOneKind ? elementPicture(first.getType()) : GuiLib::icon(u"flow"_s),
                        count == 1 ? first.getName() : tr("%n elements", nullptr, count),
                        isOneKind ? kindOfElement(first) : tr("Different kinds"));
    }
    const auto nameOf = [&](const QString &id) { return view.flow()->getFlowObject(id).getName(); };
    const QString name = first.getName().isEmpty() ? tr("Connection") : first.getName();
    describe(GuiLib::icon(u"connection"_s), count == 1 ? name : tr("%n connections", nullptr, count),
             count == 1 ? tr("From '%1' to '%2'").arg(nameOf(first.sourceId()), nameOf(first.destinationId()))
                        : tr("Connection"));
}

void PropertiesPane::describe(const QIcon &picture, const QString &name, const QString &kind)
{
    // The ratio is that of the present screen and keeps the picture sharp there.
    m_picture->setPixmap(picture.pixmap(QSize(space(6), space(6)), devicePixelRatio()));
    for (const auto &[label, text] : {std::pair(m_name, name), std::pair(m_kind, kind)}) {
        label->setText(text);
        label->setToolTip(GuiLib::plainToolTip(text));
        label->setAccessibleDescription(text); // which would else be the markup of the tool tip
    }
}

} // namespace Pictora
