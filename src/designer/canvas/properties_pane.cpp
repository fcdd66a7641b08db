#include "designer/canvas/properties_pane.h"

#include "designer/canvas/flow_view.h"
#include "designer/editors/property_editor.h"
#include "designer/elements/element_pictures.h"
#include "designer/properties/properties_explorer.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::space;

namespace Pictora {

PropertiesPane::PropertiesPane(ShownFlows &shown, GroupProperties group, QWidget *parent)
    : QWidget(parent), m_shown(shown), m_group(std::move(group)), m_picture(new QLabel), m_name(new QLabel), m_kind(new QLabel),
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
    column->addWidget(m_explorer, 1);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);

    connect(&shown, &ShownFlows::changed, this, &PropertiesPane::watch);
    connect(&shown, &ShownFlows::picked, this, &PropertiesPane::watch);
    watch();
}

void PropertiesPane::watch()
{
    m_view.reset();
    if (FlowView *view = m_shown.inHand()) {
        m_view = std::make_unique<QObject>();
        connect(view, &FlowView::selectionChanged, m_view.get(), [this] { update(); });
        connect(view, &FlowView::flowChanged, m_view.get(), [this] { update(); });
        connect(view, &FlowView::stateChanged, m_view.get(), [this] { update(); });
    }
    update();
}

void PropertiesPane::update()
{
    if (!m_isDue)
        QTimer::singleShot(0, this, &PropertiesPane::showSelection);
    m_isDue = true;
}

void PropertiesPane::showSelection()
{
    m_isDue = false;
    FlowView *view = m_shown.inHand();
    const QStringList ids = view ? view->selectedIds() : QStringList();
    if (auto group = m_group && ids.isEmpty() ? m_group() : nullptr) {
        m_frame->setEmptyText({});
        m_explorer->setReadOnly(false);
        describe(GuiLib::icon(u"folder"_s), group->name(), tr("Group"));
        return m_explorer->showProperties(std::move(group));
    }
    m_frame->setEmptyText(view ? QString() : tr("Nothing is selected."));
    m_explorer->showProperties(view ? view->properties() : nullptr);
    if (!view)
        return;
    m_explorer->setReadOnly(!view->isEditable());
    const ZECore::FlowObject first = view->flow()->getFlowObject(ids.value(0));
    const bool isElement = first.getProperty(u"Class"_s) == "object"_L1;
    const QIcon picture = ids.isEmpty() ? GuiLib::icon(u"flow"_s)
                          : isElement   ? elementPicture(first.getType())
                                        : GuiLib::icon(u"connection"_s);
    describe(picture,
             ids.isEmpty()     ? view->flowName()
             : ids.size() == 1 ? first.getName()
                               : tr("%n elements", nullptr, int(ids.size())),
             ids.isEmpty() ? tr("Flow")
             : isElement   ? GuiLib::translateWithContext("ElementName", first.getProperty(u"LocalizedTagName"_s))
                           : tr("Connection"));
}

void PropertiesPane::describe(const QIcon &picture, const QString &name, const QString &kind)
{
    m_picture->setPixmap(picture.pixmap(QSize(24, 24), devicePixelRatio()));
    m_name->setText(name);
    m_name->setVisible(!name.isEmpty());
    m_kind->setText(kind);
}

} // namespace Pictora
