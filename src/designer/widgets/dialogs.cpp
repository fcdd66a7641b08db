#include "designer/widgets/dialogs.h"

#include "corekit/files/file_handler.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/screen_room.h"
#include "designer/widgets/tones.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QStandardPaths>
#include <QTimer>
#include <QTreeView>
#include <QVBoxLayout>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int mostDetailsShown = 12;
constexpr int focusPause = 300;

QPointer<QWidget> theMainWindow;

// A message that nobody has read yet must not vanish with the dialog that it stands on.
void outliveParentDialog(QMessageBox &box)
{
    const auto *parent = qobject_cast<QDialog *>(box.parentWidget());
    if (!parent)
        return;
    QObject::connect(parent, &QDialog::finished, &box, [&box] {
        if (!box.isVisible())
            return;
        box.setParent(mainWindow(), box.windowFlags());
        box.open();
    });
}

// A window manager may give the keyboard to a window that another dialog still blocks.
void activateFrontDialog()
{
    if (QWidget *front = QApplication::activeModalWidget())
        front->activateWindow();
}

QMessageBox::ButtonRole roleOf(int index, int count)
{
    if (index == 0)
        return QMessageBox::AcceptRole;
    return index == count - 1 ? QMessageBox::RejectRole : QMessageBox::ActionRole;
}

QStringList valuesOf(const Question &question)
{
    if (!question.dontAskValues.isEmpty())
        return question.dontAskValues;
    QStringList numbers;
    for (int i = 0; i < question.buttons.size(); ++i)
        numbers << QString::number(i);
    return numbers;
}

QString suffixOf(const QString &filter) // "Flows (*.sflow)": sflow
{
    const int start = filter.indexOf(QLatin1String("*."));
    if (start < 0)
        return {};
    int end = start + 2;
    while (end < filter.size() && filter[end].isLetterOrNumber())
        ++end;
    return filter.mid(start + 2, end - start - 2);
}

// Qt reads the beginning of each file to name its type, and the window would wait for a slow share.
class TypesByName : public QFileIconProvider
{
public:
    using QFileIconProvider::icon;

    QIcon icon(const QFileInfo &file) const override { return icon(file.isDir() ? Folder : File); }
    QString type(const QFileInfo &file) const override
    {
        return file.isDir() ? QFileIconProvider::type(file) : file.suffix().toUpper();
    }
};

class FileChooser : public QFileDialog
{
public:
    FileChooser(QWidget *parent, const QString &title) : QFileDialog(parent, title)
    {
        static TypesByName types; // A thread of the dialog uses it until the very end.
        setIconProvider(&types);
        // By default, sizes and times are cut.
        auto *files = findChild<QTreeView *>(u"treeView"_s);
        if (!files)
            return;
        resize(space(200), space(115));
        files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    }

    // The suffix that a new file's name lacks, with its dot. Qt takes all that follows a dot for a suffix, and would add none to
    // "Jobs v1.2".
    QString missingSuffix() const
    {
        const QFileInfo chosen(selectedFiles().value(0));
        const bool isComplete = chosen.isDir() || std::ranges::any_of(nameFilters(), [&chosen](const QString &filter) {
                                    return suffixOf(filter) == chosen.suffix();
                                });
        return acceptMode() != AcceptSave || isComplete ? QString() : u'.' + suffixOf(nameFilters().value(0));
    }

protected:
    void accept() override
    {
        const QString suffix = missingSuffix();
        if (auto *name = findChild<QLineEdit *>(u"fileNameEdit"_s); name && !suffix.isEmpty())
            name->setText(name->text() + suffix);
        QFileDialog::accept();
    }

    // Qt's menus in here belong to the functions that show them, and must not go with the dialog. After a pause of the window one
    // key may close a menu and the next one the dialog before that function has returned.
    void done(int result) override
    {
        if (findChild<QMenu *>())
            return QTimer::singleShot(0, this, [this, result] { done(result); });
        QFileDialog::done(result);
    }
};

void prepare(QFileDialog &dialog, Choose what, const QString &filter)
{
    const bool saves = what == Choose::SaveFile;
    // Otherwise KDE also offers what only its own programs can open, such as "smb://".
    dialog.setSupportedSchemes({u"file"_s});
    dialog.setAcceptMode(saves ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    if (what == Choose::Folder) {
        dialog.setFileMode(QFileDialog::Directory);
        dialog.setOption(QFileDialog::ShowDirsOnly);
        return;
    }
    dialog.setNameFilter(filter);
    if (saves)
        return dialog.setFileMode(QFileDialog::AnyFile);
    dialog.setFileMode(what == Choose::OpenFiles ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
}

} // namespace

QWidget *mainWindow()
{
    return theMainWindow;
}

void setMainWindow(QWidget *window)
{
    theMainWindow = window;
}

QWidget *frontWindow()
{
    QWidget *front = QApplication::activeModalWidget();
    while (qobject_cast<QMessageBox *>(front))
        front = front->parentWidget();
    return front && front->isVisible() ? front : mainWindow();
}

QMessageBox *messageBox(QMessageBox::Icon icon, const QString &title, const QString &text)
{
    auto *box = new QMessageBox(icon, title, text, QMessageBox::NoButton, frontWindow());
    box->setTextFormat(Qt::PlainText);
    outliveParentDialog(*box);
    box->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(box, &QObject::destroyed, qApp, activateFrontDialog, Qt::QueuedConnection);
    // When two boxes open at once, the keyboard may stay with the window below them.
    QTimer::singleShot(focusPause, qApp, [] {
        if (QGuiApplication::focusWindow())
            activateFrontDialog();
    });
    return box;
}

DialogFrame::DialogFrame(const QString &title, const QString &help, QWidget *parent)
    : QDialog(parent), m_content(new QVBoxLayout), m_error(new QLabel), m_noticeIcon(new QLabel), m_notice(new QLabel),
      m_buttons(new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel))
{
    setWindowTitle(title);
    setMinimumWidth(space(90));
    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(space(3));
    if (!help.isEmpty()) {
        auto *text = new QLabel(help);
        text->setTextFormat(Qt::PlainText);
        text->setWordWrap(true);
        text->setObjectName(u"help"_s);
        layout->addWidget(text);
    }
    layout->addLayout(m_content, 1);
    m_error->setTextFormat(Qt::PlainText);
    m_error->setWordWrap(true);
    m_error->setObjectName(u"error"_s);
    m_error->setMinimumHeight(m_error->fontMetrics().height());
    m_error->hide();
    layout->addWidget(m_error);
    m_noticeIcon->setPixmap(icon(u"info"_s).pixmap(QSize(space(4), space(4)), devicePixelRatio()));
    m_notice->setTextFormat(Qt::PlainText);
    m_notice->setWordWrap(true);
    m_notice->setObjectName(u"notice"_s);
    setNotice({});
    auto *lastRow = new QHBoxLayout;
    lastRow->setSpacing(space(2));
    lastRow->addWidget(m_noticeIcon);
    lastRow->addWidget(m_notice, 1);
    lastRow->addWidget(m_buttons);
    layout->addLayout(lastRow);
    m_buttons->button(QDialogButtonBox::Ok)->setDefault(true);
    pressOnReturn(*m_buttons->button(QDialogButtonBox::Cancel));
    connect(m_buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(m_buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
}

QVBoxLayout *DialogFrame::content()
{
    return m_content;
}

QDialogButtonBox *DialogFrame::buttons()
{
    return m_buttons;
}

void DialogFrame::setError(const QString &error, Fault fault)
{
    QPalette colours = palette();
    colours.setColor(QPalette::WindowText, tone(fault == Fault::Wrong ? Tone::Problem : Tone::Quiet));
    m_error->setPalette(colours);
    m_error->setText(error);
    m_error->show();
    // From OK, the keyboard goes to the dialog, where Return presses OK again. Qt would give it to Cancel.
    if (QPushButton *ok = m_buttons->button(QDialogButtonBox::Ok))
        setButtonEnabled(*ok, error.isEmpty(), *this);
    // The fields give way first, so that the buttons stay where the pointer expects them.
    if (isVisible())
        growTo(layout()->totalMinimumHeightForWidth(width()));
}

void DialogFrame::showRefusal(const QString &reason)
{
    setError(reason);
    m_buttons->button(QDialogButtonBox::Ok)->setEnabled(true);
}

void DialogFrame::setNotice(const QString &notice)
{
    m_notice->setText(notice);
    m_notice->setHidden(notice.isEmpty());
    m_noticeIcon->setHidden(notice.isEmpty());
}

// With large letters, the content may need more than the usual width.
void DialogFrame::growTo(int least)
{
    const QSize leastSize = layout()->totalMinimumSize();
    const QSize room = roomOnScreen(*this);
    const bool isScrolled = m_content->parentWidget() != this;
    if (!isScrolled && leastSize != leastSize.boundedTo(room))
        letContentScroll();
    resize(QSize(std::max(width(), leastSize.width()), std::max(height(), least)).boundedTo(room));
}

// The screen is too small for the content, and the buttons have to stay in sight.
void DialogFrame::letContentScroll()
{
    const QPointer<QWidget> inHand = focusWidget();
    auto *column = static_cast<QVBoxLayout *>(layout());
    const int place = column->indexOf(m_content);
    column->takeAt(place);
    auto *rows = new QWidget;
    rows->setLayout(m_content);
    m_content->setContentsMargins({});
    QScrollArea *area = scrollAreaFor(rows);
    column->insertWidget(place, area, 1);
    column->activate(); // The dialog may be smaller now.
    if (!inHand)
        return;
    inHand->setFocus();
    QTimer::singleShot(0, inHand, [area, inHand] { area->ensureWidgetVisible(inHand); });
}

void DialogFrame::rememberAs(const QString &settingsKey)
{
    m_settingsKey = settingsKey;
    const QSize size = readDesignerSetting(settingsKey + QLatin1String("_Size")).toSize();
    if (size.isValid())
        resize(size);
    const QVariant place = readDesignerSetting(settingsKey + QLatin1String("_Pos"));
    if (place.isValid() && QGuiApplication::screenAt(place.toPoint() + QPoint(width() / 2, space(4))))
        move(place.toPoint());
}

// Gives the focus to the first field, although the buttons were created before it.
void DialogFrame::showEvent(QShowEvent *event)
{
    const auto isField = [this](const QWidget *widget) {
        return widget->focusPolicy() & Qt::TabFocus && widget->isEnabled() && widget->isVisibleTo(this) &&
               !m_buttons->isAncestorOf(widget);
    };
    // A disabled OK button has passed the focus on already, to another one or to the dialog.
    bool isThere = focusWidget() && focusWidget() != this && !m_buttons->isAncestorOf(focusWidget());
    for (QWidget *next = nextInFocusChain(); next != this && !isThere; next = next->nextInFocusChain())
        if ((isThere = isField(next)))
            next->setFocus();
    // Wrapped texts need their height at this width.
    growTo(layout()->totalHeightForWidth(width()));
    QDialog::showEvent(event);
}

void DialogFrame::hideEvent(QHideEvent *event)
{
    if (!m_settingsKey.isEmpty()) {
        writeDesignerSetting(m_settingsKey + QLatin1String("_Size"), size());
        writeDesignerSetting(m_settingsKey + QLatin1String("_Pos"), pos());
    }
    QDialog::hideEvent(event);
}

QFuture<bool> accepted(QDialog *dialog)
{
    const Answer<bool> answer;
    QObject::connect(dialog, &QDialog::finished, dialog, [answer](int result) { answer(result == QDialog::Accepted); });
    dialog->open();
    return answer.future();
}

QFuture<int> ask(const Question &question)
{
    const QString remembered = question.dontAskKey;
    const QStringList values = valuesOf(question);
    if (!remembered.isEmpty())
        if (const QString before = readDesignerSetting(remembered).toString(); !before.isEmpty() && values.contains(before))
            return QtFuture::makeReadyFuture(int(values.indexOf(before)));
    const auto icon = question.buttons.size() > 1 ? QMessageBox::Question : QMessageBox::Warning;
    QMessageBox *box = messageBox(icon, question.title, question.text);
    for (int i = 0; i < question.buttons.size(); ++i) {
        QPushButton *button = box->addButton(question.buttons[i], roleOf(i, int(question.buttons.size())));
        button->setProperty("answer", i);
        if (i == question.standard)
            box->setDefaultButton(button);
        box->setEscapeButton(button);
    }
    if (!remembered.isEmpty())
        box->setCheckBox(new QCheckBox(QObject::tr("Don't ask me again")));

    const Answer<int> answer;
    QObject::connect(box, &QDialog::finished, box, [box, answer, remembered, values] {
        const int chosen = box->clickedButton() ? box->clickedButton()->property("answer").toInt() : -1;
        if (box->checkBox() && box->checkBox()->isChecked() && !values.value(chosen).isEmpty())
            writeDesignerSetting(remembered, values[chosen]);
        answer(chosen);
    });
    box->open();
    return answer.future();
}

void tell(const QString &title, const QString &text, const QStringList &details)
{
    static QHash<QString, QPointer<QMessageBox>> open;
    const QString key = title + QLatin1Char('\n') + text + QLatin1Char('\n') + details.join(QLatin1Char('\n'));
    if (open.value(key))
        return open[key]->raise();
    open.removeIf([](const auto &entry) { return !entry.value(); });
    QMessageBox *box = messageBox(QMessageBox::Warning, title, text);
    box->setInformativeText(details.mid(0, mostDetailsShown).join(u'\n'));
    if (details.size() > mostDetailsShown) {
        const int more = int(details.size()) - mostDetailsShown;
        box->setInformativeText(box->informativeText() + u'\n' + QObject::tr("... and %n more", nullptr, more));
        box->setDetailedText(details.join(u'\n'));
    }
    box->addButton(QMessageBox::Ok);
    open.insert(key, box);
    box->open();
}

QFuture<QString> askPassword(const QString &title, const QString &message)
{
    auto *dialog = new DialogFrame(title, message);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    auto *line = new QLineEdit;
    line->setEchoMode(QLineEdit::Password);
    line->setObjectName(u"password"_s);
    line->setAccessibleName(message);
    dialog->content()->addWidget(line);

    const Answer<QString> answer;
    QObject::connect(dialog, &QDialog::accepted, dialog, [line, answer] { answer(enteredText(*line)); });
    dialog->open();
    line->setFocus();
    return answer.future();
}

QFuture<QStringList> choose(Choose what, const QString &title, const QString &filter, const QString &rememberKey,
                            const QString &suggestedName)
{
    // "Choose" is ready at once, and a flow would take all of somebody's documents for jobs. The home folder is refused.
    const auto standard = what == Choose::Folder ? QStandardPaths::HomeLocation : QStandardPaths::DocumentsLocation;
    const QString start = QStandardPaths::writableLocation(standard);
    const QString remembered = readDesignerSetting(rememberKey, start).toString();
    // The window would wait for ever for a silent share.
    const bool isAway = !ZECore::FileHandler::answers(remembered);
    const QString last = isAway ? start : remembered;
    auto *dialog = new FileChooser(frontWindow(), title);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    prepare(*dialog, what, filter);
    const QFileInfo lastFile(last);
    dialog->setDirectory(lastFile.isDir() ? last : lastFile.path());
    const bool isLastFile = suggestedName.isEmpty() && what == Choose::OpenFile && lastFile.isFile();
    const QString suggested = isAway && suggestedName == remembered ? QFileInfo(suggestedName).fileName() : suggestedName;
    if (const QString name = isLastFile ? last : suggested; !name.isEmpty())
        dialog->selectFile(name);

    const Answer<QStringList> answer;
    QObject::connect(dialog, &QDialog::finished, dialog, [=](int result) {
        QStringList chosen = result == QDialog::Accepted ? dialog->selectedFiles() : QStringList();
        // A desktop's own dialog adds no suffix, and has not looked for the file that has one. It opens again with the whole
        // name, and then asks before it replaces that file.
        if (const QString suffix = dialog->missingSuffix(); !chosen.isEmpty() && !suffix.isEmpty()) {
            chosen.first() += suffix;
            if (ZECore::FileHandler::exists(chosen.first()) == true) {
                choose(what, title, filter, rememberKey, chosen.first()).then(answer);
                return;
            }
        }
        if (!chosen.isEmpty())
            writeDesignerSetting(rememberKey, chosen.first());
        // Qt's own dialog, closed with Return, leaves no window active.
        if (QWidget *window = dialog->parentWidget())
            window->activateWindow();
        answer(chosen);
    });
    dialog->open();
    return answer.future();
}

} // namespace GuiLib
