// Makes the help from Markdown pages when the project is built: make_help DOCS_FOLDER STYLE_SHEET OUTPUT_FOLDER
#include <QDir>
#include <QFont>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QRegularExpression>
#include <QSaveFile>
#include <QTextDocument>

using namespace Qt::StringLiterals;

namespace {

// This page becomes home.htm, and the first chapter of the read-me.
const QString homePage = u"designer-guide"_s;

// In the order in which people need them. All others follow by name.
const QStringList firstPages{
    homePage,           u"everyday-jobs"_s, u"transfers"_s,       u"operating"_s,        u"elements"_s,
    u"preferences"_s,   u"pdfsplitmerge"_s, u"writing-scripts"_s, u"script-reference"_s, u"outside-applications"_s,
    u"remote-service"_s};

// For those who work on the product itself. They read them in the sources.
const QStringList developersPages{u"architecture"_s, u"translating"_s};

constexpr int printedDotsPerInch = 96;
constexpr int printedPictureWidth = 620;

struct Page
{
    QString name;
    QString markdown;

    QString fileName() const { return (name == homePage ? u"home"_s : name) + u".htm"_s; }
    QString title() const { return markdown.section(u'\n', 0, 0).section(u' ', 1).remove(u'`'); }
};

QByteArray readOrDie(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        qFatal("Cannot read %s", qPrintable(path));
    return file.readAll();
}

void writeOrDie(const QString &path, const QByteArray &content)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size() || !file.flush() || !file.commit())
        qFatal("Cannot write %s", qPrintable(path));
}

// Qt makes a paragraph of each line in an indented block of code. It keeps fenced ones together.
QString withFences(QString markdown)
{
    static const QRegularExpression block(u"(?<=\\n\\n)(    [^\\n]+\\n)+"_s);
    static const QRegularExpression indent(u"^    "_s, QRegularExpression::MultilineOption);
    for (auto match = block.match(markdown); match.hasMatch(); match = block.match(markdown))
        markdown.replace(match.capturedStart(), match.capturedLength(),
                         u"```\n"_s + match.captured().remove(indent) + u"```\n"_s);
    return markdown;
}

QList<Page> readPages(const QDir &docs)
{
    QList<Page> pages;
    for (const QFileInfo &file : docs.entryInfoList({u"*.md"_s}, QDir::Files, QDir::Name))
        if (!developersPages.contains(file.completeBaseName()))
            pages.append({file.completeBaseName(), withFences(QString::fromUtf8(readOrDie(file.filePath())))});
    std::ranges::stable_sort(pages, {}, [](const Page &page) { return size_t(firstPages.indexOf(page.name)); });
    return pages;
}

// A link to one of the developers' pages would lead nowhere.
void checkLinks(const QList<Page> &pages)
{
    static const QRegularExpression link(uR"(\]\(([\w-]+)\.md)"_s);
    for (const Page &page : pages)
        for (const QRegularExpressionMatch &match : link.globalMatch(page.markdown))
            if (std::ranges::find(pages, match.captured(1), &Page::name) == pages.end())
                qFatal("The help has no page %s, to which %s leads", qPrintable(match.captured(1)), qPrintable(page.name));
}

// The anchor that links in Markdown use for a heading.
QString anchorOf(const QString &heading)
{
    static const QRegularExpression dropped(u"<[^>]*>|&\\w+;|[^\\w -]"_s);
    return heading.toLower().remove(dropped).replace(u' ', u'-');
}

// Qt writes fonts, margins and colours into every tag. They are taken out, so that the style sheet decides.
QString bodyOf(const Page &page)
{
    QTextDocument document;
    document.setMarkdown(page.markdown);
    QString html = document.toHtml().section("<body"_L1, 1).section(u'>', 1).section("</body>"_L1, 0, 0);
    const std::pair<QString, QString> replacements[] = {
        {uR"(<span style="[^"]*font-family[^"]*">(.*?)</span>)"_s, uR"(<code>\1</code>)"_s},
        {uR"(<span style="[^"]*font-weight[^"]*">(.*?)</span>)"_s, uR"(<b>\1</b>)"_s},
        {uR"(<span style="[^"]*font-style[^"]*">(.*?)</span>)"_s, uR"(<i>\1</i>)"_s},
        {uR"(</?span[^>]*>)"_s, {}},
        {uR"(\\\|)"_s, u"|"_s}, // Qt leaves the backslash that this sign needs in tables
        {uR"(<(p|pre|li|ul|ol|td|table|h\d) [^>]*>)"_s, uR"(<\1>)"_s},
        {uR"(href=")"_s + homePage + uR"(\.md)"_s, uR"(href="home.htm)"_s},
        {uR"(href="([\w-]+)\.md)"_s, uR"(href="\1.htm)"_s},
    };
    for (const auto &[pattern, replacement] : replacements)
        html.replace(QRegularExpression(pattern), replacement);
    static const QRegularExpression heading(uR"(<(h\d)>(.*?)</h\d>)"_s);
    for (auto match = heading.match(html); match.hasMatch(); match = heading.match(html))
        html.insert(match.capturedEnd(1), u" id=\"%1\""_s.arg(anchorOf(match.captured(2))));
    return html;
}

QString htmlOf(const Page &page, const QList<Page> &all)
{
    QString links;
    for (const Page &other : all)
        links += u"<a href=\"%1\" class=\"%2\">%3</a>\n"_s.arg(other.fileName(), other.name == page.name ? u"here"_s : QString(),
                                                               other.title().toHtmlEscaped());
    return u"<!DOCTYPE html>\n<html lang=\"en\"><head><meta charset=\"utf-8\"><title>%1</title>\n"
           "<meta name=\"viewport\" content=\"width=device-width\"><link rel=\"stylesheet\" href=\"help.css\"></head>\n"
           "<body><nav>\n%2</nav><main>%3</main></body></html>\n"_s.arg(page.title().toHtmlEscaped(), links, bodyOf(page));
}

void writeReadMe(const QList<Page> &pages, const QDir &docs, const QString &path)
{
    QString html;
    for (const Page &page : pages) {
        QString body =
            bodyOf(page).replace("<img src=\""_L1, u"<img width=\"%1\" src=\"%2/"_s.arg(printedPictureWidth).arg(docs.path()));
        body.replace("<table>"_L1, "<table width=\"100%\" cellpadding=\"3\">"_L1);
        if (!html.isEmpty())
            body.replace("<h1 "_L1, "<h1 style=\"page-break-before: always\" "_L1);
        html += body;
    }
    QTextDocument document;
    document.setDefaultFont(QFont(u"Inter"_s, 9));
    document.setDefaultStyleSheet(u"pre { margin: 0; white-space: pre-wrap } code, pre { font-size: 8pt } "
                                  "table { border-collapse: collapse } td { border-bottom: 1px solid #ccc }"_s);
    document.setHtml(html);
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        qFatal("Cannot write %s", qPrintable(path));
    QPdfWriter pdf(&file);
    pdf.setTitle(pages.first().title());
    pdf.setPageSize(QPageSize(QPageSize::A4));
    pdf.setPageMargins({});
    pdf.setResolution(printedDotsPerInch);
    document.print(&pdf);
}

} // namespace

int main(int argc, char **argv)
{
    const QGuiApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    if (arguments.size() != 4 || !QDir().mkpath(arguments[3]))
        qFatal("Usage: make_help DOCS_FOLDER STYLE_SHEET OUTPUT_FOLDER");
    const QDir docs(arguments[1]);
    const QDir output(arguments[3]);
    const QList<Page> pages = readPages(docs);
    checkLinks(pages);
    writeOrDie(output.filePath(u"help.css"_s), readOrDie(arguments[2]));
    for (const QString &picture : docs.entryList({u"*.png"_s}, QDir::Files))
        writeOrDie(output.filePath(picture), readOrDie(docs.filePath(picture)));
    writeReadMe(pages, docs, output.filePath(u"Tidewell Read Me.pdf"_s));
    // An earlier build may have left pages that are no part of the help any more.
    for (const QString &left : output.entryList({u"*.htm"_s}, QDir::Files))
        QFile::remove(output.filePath(left));
    for (const Page &page : pages)
        writeOrDie(output.filePath(page.fileName()), htmlOf(page, pages).toUtf8());
    return 0;
}
