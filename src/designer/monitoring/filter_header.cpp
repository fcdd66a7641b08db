/*
 * Puts a row of editable combo boxes above the titles of a table header and turns their texts into
 * a LogFilter. A changed text starts a short timer, and when that runs out, filterChanged() tells
 * the owner to ask filter() again. Finished texts go into the list of their box as history. Once
 * keepFields() has given a settings key, texts and histories are stored with each filterChanged();
 * until then storeFields() does nothing. No layout places the fields, so changes of section size,
 * order or geometry have to lead to placeFields().
 */
#include "designer/monitoring/filter_header.h"

#include "designer/widgets/designer_settings.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QPainter>
#include <QTimer>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// The "no filtering" item counts too, so a list holds at most nine earlier texts.
constexpr int mostItems = 10;
constexpr int widestListInSteps = 100;

// The first item takes the filter away.
constexpr int noFiltering = 0;

// Indexed by column, so the order has to be that of the log's columns. The macro only marks the
// texts for translation; tr() in makeField() looks them up.
constexpr const char *fieldHints[logColumns] = {
    QT_TRANSLATE_NOOP(
        "GuiLib::FilterHeader",
        "Enter a number to show messages that have been logged in the last N hours\nenter a text string with : or / "
        "delimiter(s) to show messages with a time stamp that\ncontains that string"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more messages types - separated by a space - to show messages of those types"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more (possibly partial) module names - separated by a space - to show "
                      "messages for those modules"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more text strings - separated by a space - to show messages\nfor a flow "
                      "with a name that contains one of these strings"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader", "Enter one or more strings - separated by a space - to show messages\nfor a flow "
                                              "element with a name that contains one of these strings"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more strings - separated by a space - to show messages\nfor a job with "
                      "a prefix that contains one of these strings"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more strings - separated by a space - to show messages\nfor a job with "
                      "a name that contains one of these strings"),
    QT_TRANSLATE_NOOP("GuiLib::FilterHeader",
                      "Enter one or more strings - separated by a space - to show messages\nthat contain one of these strings "),
};

// Leaves out item 0, which is a command and not a text to look for.
QStringList wordsBefore(const QComboBox &field)
{
    QStringList words;
    for (int item = noFiltering + 1; item < field.count(); ++item)
        words << field.itemText(item);
    return words;
}

// Below a narrow field, the list is wider than the field.
void fitList(QComboBox &field)
{
    const int words = field.view()->sizeHintForColumn(0) + space(4);
    // The limit keeps one very long text from stretching the list without end.
    field.view()->setMinimumWidth(std::min(words, space(widestListInSteps)));
}

} // namespace

// The timer is made in the initializer list because makeField() connects each field to it.
FilterHeader::FilterHeader(QWidget *parent) : QHeaderView(Qt::Horizontal, parent), m_pause(new QTimer(this))
{
    setSectionsMovable(true);
    setSectionsClickable(true);
    setHighlightSections(false);
    setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    setStretchLastSection(true);
    setMinimumSectionSize(space(10));
    m_pause->setSingleShot(true);
    // Each change starts the 200 ms anew: with keys at 0, 100 and 250 ms, filterChanged() comes
    // once, at about 450 ms.
    m_pause->setInterval(std::chrono::milliseconds(200));
    connect(m_pause, &QTimer::timeout, this, &FilterHeader::filterChanged);
    for (int column = 0; column < logColumns; ++column)
        m_fields[size_t(column)] = makeField(column);
    connect(this, &QHeaderView::sectionResized, this, &FilterHeader::placeFields);
    connect(this, &QHeaderView::sectionMoved, this, &FilterHeader::placeFields);
}

QComboBox *FilterHeader::makeField(int column)
{
    // As a child of the viewport, the field scrolls with the titles.
    auto *field = new QComboBox(viewport());
    field->setObjectName(u"filter%1"_s.arg(column));
    field->setEditable(true);
    // Otherwise Enter would add the text by itself, past the checks and the limit in remember().
    field->setInsertPolicy(QComboBox::NoInsert);
    // The built-in completer would finish words while the user types, and so filter for something
    // that was not entered.
    field->setCompleter(nullptr);
    field->setCursor(Qt::ArrowCursor);
    field->setToolTip(tr(fieldHints[column]));
    connect(field->model(), &QAbstractItemModel::rowsInserted, field, [field] { fitList(*field); });
    field->addItem(tr("no filtering"));
    // The first item added to an empty combo box becomes current and puts its text in the field,
    // which would then filter for "no filtering".
    field->clearEditText();
    field->view()->setTextElideMode(Qt::ElideRight);
    field->installEventFilter(this);
    field->lineEdit()->installEventFilter(this);
    // Choosing item 0 writes its caption into the field like any other choice, so it is cleared at
    // once.
    connect(field, &QComboBox::activated, field, [field](int item) {
        if (item == noFiltering)
            field->clearEditText();
    });
    connect(field, &QComboBox::editTextChanged, m_pause, qOverload<>(&QTimer::start));
    // paintSection() marks a column by its text, so the header is painted again without waiting
    // for the timer.
    connect(field, &QComboBox::editTextChanged, viewport(), qOverload<>(&QWidget::update));
    whenEdited(*field->lineEdit(), *this, [field](FilterHeader *header) {
        header->remember(field);
        // A narrow field then shows the beginning of its text.
        field->lineEdit()->home(false);
    });
    return field;
}

LogFilter FilterHeader::filter() const
{
    LogFilter::Texts texts;
    for (size_t column = 0; column < texts.size(); ++column)
        texts[column] = m_fields[column]->currentText();
    return LogFilter(texts);
}

// The histories stay. All emptied fields start the same timer, so one filterChanged() follows for
// them together.
void FilterHeader::resetFilters()
{
    for (QComboBox *field : m_fields)
        field->clearEditText();
}

void FilterHeader::clearHistory()
{
    for (QComboBox *field : m_fields) {
        // Removing the current item makes the combo box change its text, so the text is taken
        // first and put back last.
        const QString text = field->currentText();
        while (field->count() > noFiltering + 1)
            field->removeItem(field->count() - 1);
        field->setEditText(text);
    }
    // If no text has changed, no filterChanged() comes that would store the shortened lists.
    storeFields();
}

// The history has the newest text first, and each text once.
void FilterHeader::remember(QComboBox *field)
{
    const QString text = field->currentText();
    // MatchFixedString ignores case, so "Error" is not added beside "error".
    if (text.trimmed().isEmpty() || field->findText(text, Qt::MatchFixedString) >= 0)
        return;
    // The same text is filtered for as before, so the timer must not start. fitList() still runs,
    // since it is connected to the model and not to the field.
    const QSignalBlocker quiet(field);
    field->insertItem(noFiltering + 1, text);
    // With the new text at item 1, an eleventh item has index 10 and is the oldest.
    if (field->count() > mostItems)
        field->removeItem(mostItems);
    field->setEditText(text);
    storeFields();
}

// Reads the lists as storeFields() writes them, the field's text first and then its history: from
// "disk", "disk", "net" the field gets "disk", and its list "disk" and "net". Call it once for a
// header, as another call would add the history and the connection again.
void FilterHeader::keepFields(const QString &key, const LogFilter::Texts &first)
{
    for (size_t column = 0; column < m_fields.size(); ++column) {
        QComboBox *field = m_fields[column];
        const QStringList kept = readDesignerSetting(key + u'/' + field->objectName()).toStringList();
        field->addItems(kept.mid(1, mostItems - 1));
        field->setEditText(kept.value(0, first[column]));
        field->lineEdit()->home(false);
    }
    m_key = key;
    m_first = first;
    connect(this, &FilterHeader::filterChanged, this, &FilterHeader::storeFields);
}

void FilterHeader::storeFields() const
{
    if (m_key.isEmpty())
        return;
    for (size_t column = 0; column < m_fields.size(); ++column) {
        const QComboBox &field = *m_fields[column];
        const QStringList texts = QStringList(field.currentText()) + wordsBefore(field);
        // A field with its first text and no history is stored as an empty list, so keepFields()
        // falls back to the first text it is given next time.
        const bool isFirst = texts == QStringList(m_first[column]);
        writeDesignerSetting(m_key + u'/' + field.objectName(), isFirst ? QStringList() : texts);
    }
}

int FilterHeader::fieldHeight() const
{
    return m_fields.front()->sizeHint().height() + space();
}

QSize FilterHeader::sizeHint() const
{
    // paintSection() leaves the same extra height free above the title.
    const QSize size = QHeaderView::sizeHint();
    return {size.width(), size.height() + fieldHeight()};
}

// The titles become the names by which screen readers tell the fields apart. The model may have
// fewer columns than there are fields, hence the smaller count.
void FilterHeader::setModel(QAbstractItemModel *model)
{
    QHeaderView::setModel(model);
    for (int column = 0; column < std::min(count(), logColumns); ++column)
        m_fields[size_t(column)]->setAccessibleName(model->headerData(column, Qt::Horizontal).toString());
}

void FilterHeader::updateGeometries()
{
    QHeaderView::updateGeometries();
    placeFields();
}

void FilterHeader::placeFields()
{
    for (int column = 0; column < std::min(count(), logColumns); ++column) {
        QComboBox *field = m_fields[size_t(column)];
        // A section at 50 that is 100 pixels wide gets a field at 52 that is 96 wide.
        field->setGeometry(sectionViewportPosition(column) + 2, 2, sectionSize(column) - 4, field->sizeHint().height());
        field->setVisible(!isSectionHidden(column));
        field->lineEdit()->setPlaceholderText(sectionSize(column) < space(18) ? QString() : tr("Filter"));
    }
}

void FilterHeader::paintSection(QPainter *painter, const QRect &rect, int section) const
{
    // The base class paints only the part below the field, so the background of the whole section
    // is filled here.
    painter->fillRect(rect, palette().window());
    // The style sets a clip region and does not reset it.
    painter->save();
    QHeaderView::paintSection(painter, rect.adjusted(0, fieldHeight(), 0, 0), section);
    painter->restore();
    // A line under the title shows that this column hides messages.
    if (!m_fields[size_t(section)]->currentText().trimmed().isEmpty())
        painter->fillRect(rect.left() + space(), rect.bottom() - 1, rect.width() - space(2), 2, palette().link());
}

// Watches both the field and its line edit, whose parent is the field. Returning true keeps the
// line edit's own menu from opening as well.
bool FilterHeader::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() != QEvent::ContextMenu)
        return QHeaderView::eventFilter(watched, event);
    auto *field = qobject_cast<QComboBox *>(watched);
    emit fieldMenuAsked(field ? field : qobject_cast<QComboBox *>(watched->parent()),
                        static_cast<QContextMenuEvent *>(event)->globalPos());
    return true;
}

} // namespace GuiLib
