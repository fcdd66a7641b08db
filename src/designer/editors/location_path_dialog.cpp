/*
 * Lets the user point out one value in a sample job's dataset, by clicking a node or typing a
 * path, and judges whether the result can serve as a location. A chosen job goes through loadJob
 * to the controls; a change of source there runs showDataset, which parses, builds a model in the
 * background and hands it to setModel. Typed text reaches evaluate and follow after a pause, while
 * a click goes through pick; both end in judge and showVerdict. The slow steps are coroutines, so
 * after each wait they compare m_turn, or the model and path, with what they started from and drop
 * outdated answers.
 */
#include "designer/editors/location_path_dialog.h"

#include "designer/editors/sample_jobs_view.h"
#include "designer/editors/variables_view.h"
#include "designer/editors/xml_model.h"
#include "designer/editors/xmp_model.h"
#include "designer/editors/xpath_view.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QCompleter>
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QStackedWidget>
#include <QStringListModel>
#include <QThreadPool>
#include <QTreeView>
#include <QVBoxLayout>
#include <QtConcurrentRun>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using ZECore::JobDataset, ZECore::SDocument, ZECore::SNode;

namespace GuiLib {

namespace {

const QStringList singleValueTypes{u"Text"_s, u"Boolean"_s, u"Integer"_s, u"Rational"_s, u"Date"_s};
const QString nameWidthKey = u"Workspace/Headers/BuildLocationPath"_s;

// Gives the result types that suit a computed value, so a number may be taken as Integer or
// Rational. An empty list means that nothing suits, and judge turns that into an error; a search
// that ended in a node set without nodes comes out this way.
QStringList typesOfResult(SNode::Result result)
{
    switch (result) {
    case SNode::Result::Boolean:
        return {u"Boolean"_s};
    case SNode::Result::Number:
        return {u"Integer"_s, u"Rational"_s};
    case SNode::Result::String:
        return singleValueTypes;
    case SNode::Result::Nodes:
        break;
    }
    return {};
}

// A structure holds no single value, so as a plain path it yields no type and is refused. In an
// expression it may still be read as any of the single value types. Language texts and lists keep
// their one type in both cases.
QStringList typesOfShape(DatasetModel::Shape shape, bool isExpression)
{
    switch (shape) {
    case DatasetModel::Shape::Value:
        return singleValueTypes;
    case DatasetModel::Shape::LanguageText:
        return {u"Text"_s};
    case DatasetModel::Shape::List:
        return {u"TextIndexed"_s};
    case DatasetModel::Shape::Structure:
        break;
    }
    return isExpression ? singleValueTypes : QStringList();
}

std::optional<SDocument> parseDataset(const QByteArray &bytes)
{
    // This many steps take some seconds. A path that needs more is most likely a mistake.
    constexpr unsigned long mostXPathSteps = 200'000'000;
    SDocument document;
    if (!document.setContent(bytes))
        return std::nullopt;
    // The limit belongs to the document, so the searches that models later run on it are bound by
    // it as well.
    document.limitXPath(mostXPathSteps);
    return document;
}

// The rows that are open at first are made here too, so that the window has only to draw them.
std::shared_ptr<DatasetModel> openDataset(const SDocument &document, const QString &model, LocationControls::Syntax syntax)
{
    const bool isJdf = model == "JDF"_L1;
    std::shared_ptr<DatasetModel> rows;
    if (syntax == LocationControls::XmpPath)
        rows = std::make_shared<XMPModel>(document);
    else
        rows = std::make_shared<XmlModel>(document, isJdf, isJdf && syntax != LocationControls::XmlPath);
    // The counts themselves are not used. Asking for them makes the model create the children of
    // each top row, the same rows that setModel expands later.
    for (int row = 0; row < rows->rowCount(); ++row)
        rows->rowCount(rows->index(row, 0));
    // A QObject can only be pushed to another thread from the one it lives in, so this has to
    // happen here in the worker, and last, after the rows are made.
    rows->moveToThread(qApp->thread());
    return rows;
}

// To compare two large sets of nodes can take hours, which the limit on the steps does not prevent. A program that ends waits for
// other work in the background, but not for this.
QThreadPool *expressionThreads()
{
    // The pool is never deleted, because its destructor would block until the running evaluations
    // had ended.
    static auto *const pool = new QThreadPool;
    return pool;
}

// QtConcurrent stores its own copy of the shared pointer, which keeps the model alive during the
// search even when the dialog has moved on to another one.
DatasetModel::Finding findPath(const std::shared_ptr<DatasetModel> &model, const QString &path)
{
    return model->find(path);
}

} // namespace

// The initialisers build on each other: the title and the expression action need m_path, the tree
// title needs m_tree and the frame needs m_views. Members are initialised in the order of their
// declaration, so that order in the class must be kept.
LocationPathDialog::LocationPathDialog(std::shared_ptr<IPropertyParent> owner, const LocationPath &initial, QWidget *parent)
    : DialogFrame(tr("Build location path"), {}, parent), m_owner(std::move(owner)),
      m_jobs(new SampleJobsView(u"BuildLocationPathDlg"_s)), m_controls(new LocationControls(initial)), m_path(new QLineEdit),
      m_pathTitle(headingLabel({}, m_path)),
      m_expressions(m_path->addAction(icon(u"chevron-down"_s), QLineEdit::TrailingPosition)),
      m_completions(new QStringListModel(this)), m_value(new SampleValue(tr("Value"), u"pathValue"_s)), m_tree(new QTreeView),
      m_treeTitle(headingLabel({}, m_tree)), m_text(new XPathView), m_views(new QStackedWidget), m_frame(new PaneFrame(m_views)),
      m_pause(new QTimer(this))
{
    resize(space(200), space(170));
    rememberAs(u"Editors/Dataset_BuildLocationPath"_s);
    makePathLine(initial.path);
    m_tree->setObjectName(u"dataTree"_s);
    m_tree->setUniformRowHeights(true);
    m_views->addWidget(m_tree);
    m_views->addWidget(m_text);
    content()->setSpacing(space());
    content()->addWidget(headingLabel(tr("Select sample job"), m_jobs));
    content()->addWidget(m_jobs);
    content()->addSpacing(space(2));
    content()->addWidget(m_controls);
    content()->addSpacing(space(2));
    content()->addWidget(m_pathTitle);
    content()->addWidget(m_path);
    content()->addSpacing(space());
    content()->addWidget(m_treeTitle);
    content()->addWidget(m_frame, 1);
    content()->addWidget(m_value);
    m_value->show();

    connect(m_jobs, &SampleJobsView::jobChanged, this, &LocationPathDialog::loadJob);
    connect(m_controls, &LocationControls::sourceChanged, this, &LocationPathDialog::showDataset);
    connect(m_controls, &LocationControls::dataTypeChanged, this, &LocationPathDialog::showVerdict);
    connect(m_text, &XPathView::nodeChosen, this, &LocationPathDialog::pick);
    showTitles();
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(false);
    // Loading comes last, so that the signals it leads to find the connections made and the
    // widgets in place.
    m_jobs->load(m_owner);
}

LocationPathDialog::~LocationPathDialog()
{
    // Members go before the child widgets, which the base class deletes. Detaching the model here
    // takes it out of both views while everything still exists, and also stores the column width.
    setModel(nullptr, {});
}

void LocationPathDialog::makePathLine(const QString &path)
{
    m_path->setObjectName(u"path"_s);
    // The text is set before textChanged is connected, so the initial path starts no timer;
    // showDataset evaluates it once there is data. It also counts as unmodified, which showVerdict
    // uses.
    m_path->setText(path);
    auto *completer = new QCompleter(m_completions, this);
    completer->setCaseSensitivity(Qt::CaseInsensitive);
    m_path->setCompleter(completer);
    m_pause->setSingleShot(true);
    m_pause->setInterval(200ms);
    connect(m_pause, &QTimer::timeout, this, &LocationPathDialog::evaluate);
    m_expressions->setToolTip(tr("Compute a value from the selected node"));
    m_expressions->setShortcut(Qt::ALT | Qt::Key_Down);
    m_expressions->setShortcutContext(Qt::WidgetShortcut);
    connect(m_expressions, &QAction::triggered, this, &LocationPathDialog::offerExpressions);
    // Every change restarts the 200 ms. Three letters typed 100 ms apart thus cause one
    // evaluation, 200 ms after the last. Text set by the program counts too, which is why pick
    // stops the timer.
    connect(m_path, &QLineEdit::textChanged, m_pause, qOverload<>(&QTimer::start));
    // Unlike textChanged, textEdited is sent only for the user's own typing, so a picked path does
    // not renew the completions. A completion equal to the typed text would add nothing and is
    // taken out.
    connect(m_path, &QLineEdit::textEdited, this, [this](const QString &typed) {
        QStringList paths = m_model ? m_model->completions(typed) : QStringList();
        paths.removeAll(typed);
        m_completions->setStringList(paths);
    });
}

// What is typed may take long to evaluate, so the expressions are made from the node that it has selected.
void LocationPathDialog::offerExpressions()
{
    // There is a model here, because setModel disables the action without one. With no node
    // selected the path is simply empty.
    const QString path = m_text->selectedNode().data(Qt::UserRole).toString();
    auto *menu = new QMenu(this);
    // popup returns at once, so the menu has to delete itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    for (const QString &expression : m_model->expressions(path))
        menu->addAction(expression, m_path, [this, expression] { m_path->setText(expression); });
    menu->popup(m_path->mapToGlobal(QPoint(m_path->width() - menu->sizeHint().width(), m_path->height())));
}

void LocationPathDialog::showTitles()
{
    m_expressions->setVisible(m_controls->syntax() == LocationControls::XPathExpression);
    m_pathTitle->setText(m_controls->syntaxName());
    m_treeTitle->setText(m_controls->treeName());
    m_tree->setAccessibleName(m_controls->treeName());
    m_treeTitle->setHidden(m_controls->treeName().isEmpty());
}

QFuture<void> LocationPathDialog::loadJob()
{
    // showDataset uses the same counter, so choosing another job also cancels the display of a
    // dataset that is still being prepared.
    const int turn = ++m_turn;
    const std::optional<SampleJob> job = m_jobs->job();
    setModel(nullptr, {});
    // showDataset recognises a parsed document by its name alone, and another job may have a
    // dataset of the same name.
    m_parsed.reset();
    m_controls->setEnabled(false);
    if (!job)
        co_return showTrouble(tr("There is no available sample job(s)"));
    const auto datasets = co_await m_owner->jobDatasets(*job);
    if (turn != m_turn)
        co_return;
    if (!datasets)
        co_return showTrouble(tr("The server has not sent the metadata of this job."));
    m_controls->setDatasets(*datasets);
}

QFuture<void> LocationPathDialog::showDataset()
{
    const int turn = ++m_turn;
    // Both are copied before the first wait, as the controls may show something else afterwards.
    const JobDataset dataset = m_controls->dataset();
    const LocationControls::Syntax syntax = m_controls->syntax();
    showTitles();
    setModel(nullptr, {});
    if (!dataset.error.isEmpty())
        co_return showTrouble(dataset.error);
    if (dataset.name.isEmpty() && dataset.body.isEmpty())
        co_return showTrouble(tr("This job has no embedded metadata."));
    if (!m_parsed || m_parsed->name != dataset.name) {
        const auto parsed = co_await inBackground(parseDataset, dataset.body);
        if (turn != m_turn)
            co_return;
        // A failed parse and a background task without a result both end as an empty document. It
        // is remembered under the name like a good one, so another syntax does not parse the same
        // bytes again.
        m_parsed = {dataset.name, parsed.value_or(std::nullopt)};
    }
    if (!m_parsed->document)
        co_return showTrouble(tr("Can't parse source xml"));
    const auto rows = co_await inBackground(openDataset, *m_parsed->document, dataset.model, syntax);
    if (turn != m_turn || !rows)
        co_return;
    setModel(*rows, dataset.body);
    evaluate();
}

// Without a model the dialog waits for one.
void LocationPathDialog::setModel(std::shared_ptr<DatasetModel> model, const QByteArray &bytes)
{
    const bool isExpression = m_controls->syntax() == LocationControls::XPathExpression;
    // This must precede the exchange of the model, as the header still has the columns of the old
    // one. A single column has no width worth keeping.
    if (m_tree->header()->count() > 1)
        writeDesignerSetting(nameWidthKey, m_tree->columnWidth(0));
    // Only one of the two views gets the model. follow relies on this when it asks the tree for
    // its model to learn which view is in use.
    m_tree->setModel(isExpression ? nullptr : model.get());
    m_text->setDataset(isExpression ? model.get() : nullptr, bytes);
    // The old model is released only now, after both views have let go of it.
    m_model = std::move(model);
    m_verdict.reset();
    m_views->setCurrentWidget(isExpression ? static_cast<QWidget *>(m_text) : m_tree);
    m_frame->setEmptyText(m_model ? QString() : tr("Loading..."));
    m_value->setValue({});
    setError({});
    m_controls->enableDataTypes({});
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(false);
    m_path->setEnabled(true);
    m_expressions->setEnabled(m_model != nullptr);
    if (!m_model || isExpression)
        return;
    m_tree->setHeaderHidden(m_model->columnCount() == 1);
    if (m_model->columnCount() > 1)
        m_tree->setColumnWidth(0, readDesignerSetting(nameWidthKey, space(80)).toInt());
    for (int row = 0; row < m_model->rowCount(); ++row)
        m_tree->expand(m_model->index(row, 0));
    // The tree makes a new selection model for each model it is given, so this connection has to
    // be made anew every time.
    connect(m_tree->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this](const QItemSelection &selected) {
        if (!m_isFollowingPath && !selected.isEmpty())
            pick(selected.first().topLeft());
    });
}

// The message stands where the data would.
void LocationPathDialog::showTrouble(const QString &message)
{
    // Callers run setModel with no model first. The other way round, it would put the loading text
    // over the message and enable the path line again.
    m_frame->setEmptyText(message);
    m_path->setEnabled(false);
}

void LocationPathDialog::pick(const QModelIndex &index)
{
    m_path->setText(index.data(Qt::UserRole).toString());
    // Setting the text has just started the timer. The node is already known, so no search is
    // needed; judge follows the text because the verdict records it.
    m_pause->stop();
    judge(m_model->selectionAt(index));
}

// An expression can take long in a large dataset, so it is computed beside the window.
QFuture<void> LocationPathDialog::evaluate()
{
    m_pause->stop();
    const std::shared_ptr<DatasetModel> model = m_model;
    const QString path = m_path->text();
    if (!model)
        co_return;
    const auto finding = co_await QtConcurrent::run(expressionThreads(), findPath, model, path);
    // If the model or the text has changed meanwhile, this answer belongs to something no longer
    // shown and leaves no verdict.
    if (model != m_model || path != m_path->text() || !finding)
        co_return;

    // A variable does not say in which syntax its path was built, but a computed value needs the expression view.
    const bool isShownAsText = m_controls->syntax() == LocationControls::XPathExpression;
    // Happens at most once, as the flag is cleared whatever the result. A stored path such as
    // count(//a) gives a number, not nodes, so the dialog changes to the expression syntax, while
    // later datasets keep the syntax the user chose.
    if (std::exchange(m_isFirstDataset, false) && finding->type != SNode::Result::Nodes && !isShownAsText)
        co_return m_controls->setSyntax(LocationControls::XPathExpression);
    follow(path.isEmpty() ? DatasetModel::Selection{.type = SNode::Result::String} : model->selectionOf(*finding));
}

void LocationPathDialog::follow(const DatasetModel::Selection &selection)
{
    if (m_tree->model()) {
        // Without this flag the selection handler would call pick, which would replace the typed
        // text by the path of the node.
        const QScopedValueRollback following(m_isFollowingPath, true);
        m_tree->clearSelection();
        m_tree->setCurrentIndex(selection.index);
        m_tree->scrollTo(selection.index);
    } else {
        m_text->selectNode(selection.index);
    }
    judge(selection);
}

// Decides on the result types and the error for the current text. The trouble set in a branch is
// only a candidate: it counts when no type was found. The order matters, since the shape may be
// asked only for one valid node.
void LocationPathDialog::judge(const DatasetModel::Selection &selection)
{
    const bool isExpression = m_controls->syntax() == LocationControls::XPathExpression;
    QStringList types;
    QString trouble;
    QString value = selection.value;
    const bool isXPath = m_controls->syntax() == LocationControls::XmpPath || SDocument::isXPath(m_path->text());
    if (!isXPath && !m_path->text().isEmpty()) {
        trouble = tr("This is not a valid XPath expression.");
    } else if (selection.count == 0) {
        // Computed values also arrive with a count of zero. A number gets Integer and Rational
        // here and so passes without trouble, while an empty node set gets no type and keeps the
        // message.
        types = typesOfResult(selection.type);
        trouble = tr("There is no selected node. A location path is valid only when it indicates a single node");
    } else if (selection.count > 1) {
        trouble =
            tr("There are %1 selected nodes. A location path is valid only when it indicates a single node").arg(selection.count);
    } else if (!selection.index.isValid()) {
        trouble = tr("None or invalid location path.");
    } else {
        const DatasetModel::Shape shape = m_model->shape(selection.index);
        types = typesOfShape(shape, isExpression);
        trouble = tr("The selected node is unavailable");
        if (shape == DatasetModel::Shape::List)
            value = tr("a list");
    }
    // The verdict is stored before the types change, because showVerdict also runs on
    // dataTypeChanged and reads it.
    m_verdict = {m_path->text(), types.isEmpty() ? trouble : QString()};
    m_value->setValue(types.isEmpty() ? QString() : value);
    m_controls->enableDataTypes(types);
    showVerdict();
}

void LocationPathDialog::showVerdict()
{
    if (!m_verdict)
        return;
    // The path itself is fine, but the controls have no chosen type among those that suit it.
    const bool hasWrongType = m_verdict->trouble.isEmpty() && m_controls->dataType().isEmpty();
    setError(hasWrongType ? tr("The selected node is uncompatible with the selected result data type") : m_verdict->trouble,
             m_path->isModified() ? Fault::Wrong : Fault::Missing);
}

void LocationPathDialog::accept()
{
    // Returns before the decision is made; the dialog stays open until acceptJudged closes it.
    acceptJudged();
}

QFuture<void> LocationPathDialog::acceptJudged()
{
    // Pressing Enter within the pause after typing finds no verdict for the new text. One
    // evaluation may not be enough, as the text can change while it runs, so this repeats until
    // verdict and text agree or the model is gone.
    while (m_model && (!m_verdict || m_verdict->path != m_path->text()))
        co_await evaluate();
    if (buttons()->button(QDialogButtonBox::Ok)->isEnabled())
        DialogFrame::accept();
}

LocationPath LocationPathDialog::location() const
{
    const JobDataset dataset = m_controls->dataset();
    // The syntax is not part of the result, which is why evaluate has to infer it when a stored
    // path is opened again.
    return {dataset.name, dataset.model, m_path->text(), m_controls->dataType()};
}

} // namespace GuiLib
