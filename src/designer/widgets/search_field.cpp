/*
 * Collects typing into searches and keeps a history of them. Each change of the text or of an
 * option restarts one single-shot timer, and search() goes out with the split terms when it runs
 * out. Return and Down do not wait for it: they send a pending search first, then go on. The text
 * enters the history on Return and when the field loses the focus, and the menu is filled from the
 * options and that history each time it opens.
 */
#include "designer/widgets/search_field.h"

#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QKeyEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QRegularExpression>
#include <QTimer>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int typingPauseMilliseconds = 200;

// With Ctrl, a click switches an option and the menu stays open for the next one.
class OptionsMenu : public QMenu
{
public:
    using QMenu::QMenu;

protected:
    void mouseReleaseEvent(QMouseEvent *event) override
    {
        // Triggering the option directly keeps the release from QMenu, which would close the menu.
        QAction *option = actionAt(event->position().toPoint());
        if (event->modifiers() == Qt::ControlModifier && option && option->isCheckable())
            return option->trigger();
        QMenu::mouseReleaseEvent(event);
    }
};

} // namespace

SearchWidgetBase::SearchWidgetBase(const QString &hint, const QString &historyKey, int historyLength, QWidget *parent)
    : QLineEdit(parent), m_historyKey(historyKey), m_historyLength(historyLength), m_menu(new OptionsMenu(this)),
      m_pause(new QTimer(this))
{
    setPlaceholderText(hint);
    setAccessibleName(hint);
    setClearButtonEnabled(true);
    QAction *options = addAction(icon(u"search"_s), LeadingPosition);
    options->setText(tr("Options and earlier searches"));
    options->setShortcut(Qt::ALT | Qt::Key_Down);
    // Alt+Down opens the menu only while this field has the focus, so several fields in one window
    // do not compete for it.
    options->setShortcutContext(Qt::WidgetShortcut);
    connect(options, &QAction::triggered, this, [this] {
        fillMenu();
        if (!m_menu->isEmpty())
            m_menu->popup(mapToGlobal(rect().bottomLeft()));
    });
    m_pause->setSingleShot(true);
    m_pause->setInterval(typingPauseMilliseconds);
    connect(this, &QLineEdit::textChanged, m_pause, qOverload<>(&QTimer::start));
    connect(m_pause, &QTimer::timeout, this, [this] { emit search(terms()); });
}

QAction *SearchWidgetBase::addOption(const QString &text, bool on)
{
    auto *option = new QAction(text, this);
    option->setCheckable(true);
    option->setChecked(on);
    // Options share the typing timer, so several switched in quick succession lead to one search.
    connect(option, &QAction::toggled, m_pause, qOverload<>(&QTimer::start));
    m_options << option;
    return option;
}

QStringList SearchWidgetBase::terms() const
{
    return splitSearchString(text());
}

QStringList SearchWidgetBase::splitSearchString(const QString &text)
{
    // Three kinds of term: double quotes, where a missing closing one takes the rest of the text;
    // single quotes, which count only with a separator or the end of the text on both sides; and
    // plain words. So "big red",it's 'two words' gives big red, it's and two words.
    static const QRegularExpression term(u"\"([^\"]*)\"?|(?<![^\\s,;])'([^']+)'(?![^\\s,;])|([^\\s,;\"]+)"_s);
    QStringList terms;
    for (auto match = term.globalMatch(text); match.hasNext();) {
        const QRegularExpressionMatch found = match.next();
        // Only one of the three groups takes part in a match and the others are empty, so joining
        // them gives the term without its quotes.
        const QString word = found.captured(1) + found.captured(2) + found.captured(3);
        if (!word.trimmed().isEmpty())
            terms << word;
    }
    return terms;
}

void SearchWidgetBase::keyPressEvent(QKeyEvent *event)
{
    // Only a field that is already empty passes Escape on, for example to close a dialog around
    // it.
    if (event->key() == Qt::Key_Escape && !text().isEmpty())
        return clear();
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    const bool isDown = event->key() == Qt::Key_Down;
    // This must come before downPressed() and before the base class emits returnPressed(), as
    // their receivers count on results that fit the text.
    if ((isReturn || isDown) && m_pause->isActive()) {
        m_pause->stop();
        emit search(terms());
    }
    if (isDown)
        return emit downPressed();
    if (isReturn)
        remember();
    QLineEdit::keyPressEvent(event);
    if (isReturn)
        event->accept(); // a dialog around it stays open
}

void SearchWidgetBase::focusOutEvent(QFocusEvent *event)
{
    remember();
    QLineEdit::focusOutEvent(event);
}

void SearchWidgetBase::fillMenu()
{
    // Earlier searches belong to the menu and are deleted here. The options have the field as
    // their parent and survive.
    m_menu->clear();
    m_menu->addActions(m_options);
    const QStringList earlier = m_historyKey.isEmpty() ? QStringList() : readDesignerSetting(m_historyKey).toStringList();
    if (!earlier.isEmpty() && !m_options.isEmpty())
        m_menu->addSeparator();
    // A single "&" would mark a shortcut letter in the menu, so it is doubled for display. The
    // action puts back the words as they were typed.
    for (const QString &words : earlier)
        connect(m_menu->addAction(QString(words).replace(QLatin1Char('&'), QLatin1String("&&"))), &QAction::triggered, this,
                [this, words] { setText(words); });
}

void SearchWidgetBase::remember()
{
    if (m_historyKey.isEmpty() || text().trimmed().isEmpty())
        return;
    QStringList words = readDesignerSetting(m_historyKey).toStringList();
    // A search that differs only in case moves to the front in its new spelling: "Mail" and "Log"
    // become "log" and "Mail" after a search for "log". The oldest ones beyond the history length
    // fall off.
    words.removeIf([this](const QString &earlier) { return earlier.compare(text(), Qt::CaseInsensitive) == 0; });
    words.prepend(text());
    writeDesignerSetting(m_historyKey, QStringList(words.mid(0, m_historyLength)));
}

void SearchWidgetBase::layOutAbove(QWidget &content, QWidget &pane)
{
    auto *top = new QVBoxLayout;
    top->setContentsMargins(space(), space(), space(), 0);
    top->addWidget(this);
    // The pane must not have a layout yet. It becomes the parent of both the field and the
    // content, and so owns them.
    auto *layout = new QVBoxLayout(&pane);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(space());
    layout->addLayout(top);
    layout->addWidget(&content, 1);
}

} // namespace GuiLib
