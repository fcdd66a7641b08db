/*
 * An event filter on the application puts '&' marks into texts, from which Qt underlines a letter
 * and takes its Alt key. A menu's entries get their marks when it is shown and keep them. In a
 * dialog, a press of Alt leads to show(), which collects the letters in use, chooses free ones for
 * the other buttons and labels, and has mark() set them and note the old texts in m_marked. hide()
 * puts those texts back.
 */
#include "designer/widgets/access_keys.h"

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QSet>
#include <QToolButton>

namespace GuiLib {

namespace {

QString textOn(const QWidget &control)
{
    return control.property("text").toString();
}

// These have Return and Escape already.
bool isOkOrCancel(QAbstractButton &button)
{
    const auto *box = qobject_cast<const QDialogButtonBox *>(button.parentWidget());
    return box && (box->standardButton(&button) & (QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
}

bool takesLetter(QWidget &control)
{
    if (!control.isVisible() || !control.isEnabled())
        return false;
    if (const auto *label = qobject_cast<const QLabel *>(&control))
        return label->buddy() && label->buddy()->isVisible() && label->buddy()->isEnabled();
    auto *button = qobject_cast<QAbstractButton *>(&control);
    const auto *tool = qobject_cast<const QToolButton *>(button);
    // A tool button set to show only its icon shows its text after all when it has no icon. For a
    // control that is no button both pointers are null, so button is tested before it is
    // dereferenced.
    const bool showsText = !tool || tool->toolButtonStyle() != Qt::ToolButtonIconOnly || tool->icon().isNull();
    return button && showsText && !isOkOrCancel(*button);
}

// What is pressed together with Alt already, for a text with a letter of its own. Else a blank.
QChar ownLetter(const QString &text)
{
    // "S&ave" gives "Alt+A", then "A", and with the blank appended the front is 'A'. Without a
    // mark the sequence is empty and only the blank is left for front(). The letter is a capital,
    // so candidates are compared after toUpper().
    return QKeySequence::mnemonic(text).toString(QKeySequence::PortableText).section(u'+', -1).append(u' ').front();
}

// Letters of scripts without cases aren't on a key of their own.
bool canBePressed(QChar letter)
{
    return letter.isLower() || letter.isUpper();
}

// Where the letters of the text are, the beginnings of its words first.
QList<qsizetype> placesOfLetters(const QString &text)
{
    QList<qsizetype> places;
    for (qsizetype place = 0; place < text.size(); ++place)
        if (canBePressed(text[place]))
            places << place;
    const auto beginsWord = [&text](qsizetype place) { return place == 0 || !text[place - 1].isLetterOrNumber(); };
    // Stable, so both groups keep the order of the text: "Save as" gives 0, 5 and then 1, 2, 3, 6.
    std::stable_partition(places.begin(), places.end(), beginsWord);
    return places;
}

void giveLetters(const QMenu &menu)
{
    QSet<QChar> taken;
    // All entries are asked first, so that a letter set further down is not given to an entry
    // above it.
    for (const QAction *entry : menu.actions())
        taken.insert(ownLetter(entry->text()));
    for (QAction *entry : menu.actions()) {
        const QString text = entry->text();
        if (ownLetter(text) != u' ' || text.contains(u'&'))
            continue;
        const QList<qsizetype> places = placesOfLetters(text);
        const auto free = std::ranges::find_if(places, [&](qsizetype place) { return !taken.contains(text[place].toUpper()); });
        if (free == places.end())
            continue;
        taken.insert(text[*free].toUpper());
        entry->setText(QString(text).insert(*free, u'&'));
    }
}

} // namespace

AccessKeys::AccessKeys(QObject *application) : QObject(application)
{
    application->installEventFilter(this);
}

bool AccessKeys::eventFilter(QObject *object, QEvent *event)
{
    if (event->type() == QEvent::Show)
        if (const auto *menu = qobject_cast<const QMenu *>(object))
            giveLetters(*menu);
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    // The release goes to another program when Alt+Tab has led there.
    if (event->type() == QEvent::ApplicationStateChange)
        hide();
    if (!isKey || !object->isWidgetType() || static_cast<QKeyEvent *>(event)->key() != Qt::Key_Alt)
        return false;
    const auto *dialog = qobject_cast<const QDialog *>(static_cast<QWidget *>(object)->window());
    // Before a press, too: Alt may be pressed again without a release seen here, and show() has to
    // choose from the unmarked texts.
    hide();
    if (event->type() == QEvent::KeyPress && dialog)
        show(*dialog);
    return false;
}

void AccessKeys::show(const QWidget &dialog)
{
    QSet<QChar> taken;
    QList<QWidget *> without;
    for (QWidget *control : dialog.findChildren<QWidget *>()) {
        if (control->window() != &dialog || !takesLetter(*control))
            continue;
        // A button whose shortcut does not come from its text is left out, because setting a
        // marked text would replace that shortcut.
        const auto *button = qobject_cast<const QAbstractButton *>(control);
        if (const QChar own = ownLetter(textOn(*control)); own != u' ')
            taken.insert(own);
        else if (!button || button->shortcut().isEmpty())
            without << control;
    }
    // The first letter is the easiest to find, so all who can have theirs get it before the others choose.
    for (const qsizetype mostTried : {qsizetype(1), std::numeric_limits<qsizetype>::max()}) {
        // With "Save", "Send" and "Edit", the first round gives S and E, and "Send" has to wait.
        // In the second round it finds S and E taken and becomes "Se&nd". Whoever has a letter is
        // null from then on and is passed over.
        for (QWidget *&control : without) {
            const QString text = control ? textOn(*control) : QString();
            const QList<qsizetype> places = placesOfLetters(text).mid(0, mostTried);
            const auto free =
                std::ranges::find_if(places, [&](qsizetype place) { return !taken.contains(text[place].toUpper()); });
            if (free == places.end())
                continue;
            taken.insert(text[*free].toUpper());
            mark(*std::exchange(control, nullptr), *free);
        }
    }
}

void AccessKeys::mark(QWidget &control, qsizetype letter)
{
    const QString text = textOn(control);
    const QString markedText = QString(text).insert(letter, u'&');
    control.setProperty("text", markedText);
    // With both texts kept, hide() can tell when somebody has set another text meanwhile, and
    // leaves that one alone.
    m_marked.append({&control, text, markedText});
}

void AccessKeys::hide()
{
    for (const Marked &marked : std::exchange(m_marked, {}))
        if (marked.control && textOn(*marked.control) == marked.markedText)
            marked.control->setProperty("text", marked.text);
}

} // namespace GuiLib
