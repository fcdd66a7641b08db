#include "designer/shell/product.h"

#include "designer/shell/help_targets.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QCoreApplication>
#include <QFile>
#include <QPainter>
#include <QSysInfo>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::EnvManager;

namespace Pictora::product {

namespace {

constexpr qreal wideTitlePoints = 26;
constexpr qreal narrowTitlePoints = 20;
constexpr qreal subtitlePoints = 9.5;
constexpr qreal subtitleOpacity = 0.75;

// Gives the free functions below a translation context, which tr() takes from a class.
struct AboutData
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::AboutData)
};

constexpr int buildNumber = 92627;
constexpr int releaseDigits = 2;
constexpr QSize splashSize(480, 280);
constexpr QSize aboutPictureSize(200, 340);
constexpr QColor brandColour(58, 70, 178);

// A customised edition's number is padded to two digits: 5 becomes 05, while 12 and 123 stay as
// they are.
QString releaseText()
{
    if (!EnvManager::isCustomizedProductName())
        return EnvManager::releaseNumber();
    return EnvManager::appCustomReleaseVN().rightJustified(releaseDigits, u'0');
}

QString link(const QUrl &target, const QString &label)
{
    // A single arg() call puts in both values, so a sequence such as %20 in the address is not
    // taken for a placeholder. Escaping keeps quotes and ampersands from breaking the HTML.
    return u"<a href=\"%1\">%2</a>"_s.arg(target.toString(QUrl::FullyEncoded).toHtmlEscaped(), label.toHtmlEscaped());
}

// Each row of a table becomes a paragraph, with a line for each column.
QString plainNotices(const QString &markdown)
{
    QStringList lines;
    // Holds the header cells while inside a table. When it is empty, the next line that starts
    // with a bar is taken as a header.
    QStringList columns;
    for (QString line : markdown.split(u'\n')) {
        line.remove(u'`').remove("**"_L1);
        if (!line.startsWith(u'|')) {
            columns.clear();
            // A heading loses its marks and gets capitals: "## Used parts" becomes "USED PARTS".
            lines << (line.startsWith(u'#') ? line.section(u' ', 1).toUpper() : line);
            continue;
        }
        // The first bar is dropped, so "| Foo | MIT |" gives Foo, MIT and an empty cell after the
        // closing bar. Under the header "| Name | Licence |" it becomes the line "Foo" and the
        // indented line "Licence: MIT".
        const QStringList cells = line.mid(1).split(u'|');
        if (columns.isEmpty()) {
            columns = cells;
        } else if (!line.startsWith("|-"_L1)) {
            lines << cells.first().trimmed();
            // Starts at 1, as the first cell heads the paragraph. The empty cell after the closing
            // bar is left out here.
            for (qsizetype i = 1; i < cells.size(); ++i)
                if (!cells[i].trimmed().isEmpty())
                    lines << u"    %1: %2"_s.arg(columns.value(i).trimmed(), cells[i].trimmed());
            lines << QString();
        }
    }
    // The blank line after a table's last row and the one that follows it in the source become
    // one.
    return lines.join(u'\n').replace("\n\n\n"_L1, "\n\n"_L1);
}

// Returns the height of the text, which may take several lines.
int drawCentredText(QPainter &painter, const QRect &line, const QString &text, qreal points, QFont::Weight weight)
{
    QFont font = painter.font();
    font.setPointSizeF(points);
    font.setWeight(weight);
    painter.setFont(font);
    // drawText() reports the space that the text takes, wrapped lines included.
    QRect drawn;
    painter.drawText(line, Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, text, &drawn);
    return drawn.height();
}

// The program's icon above its name, and a line below that.
QPixmap drawPicture(QSize size, qreal density, const QString &subtitle)
{
    // The pixmap has more pixels but is painted in logical units: 480 x 280 at density 2 makes 960
    // x 560 pixels. The ratio must be set before the painter starts.
    QPixmap picture(size * density);
    picture.setDevicePixelRatio(density);
    picture.fill(brandColour);
    QPainter painter(&picture);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    const int side = space(24);
    // Centred across, with the lower edge at half the height, so the texts get the lower half.
    const QRect mark((size.width() - side) / 2, size.height() / 2 - side, side, side);
    GuiLib::icon(u"application-mark"_s).paint(&painter, mark);
    const QRect text(space(2), mark.bottom() + space(2), size.width() - space(4), size.height() / 2);
    painter.setPen(Qt::white);
    // The wide splash gets the larger title, the narrow about picture the smaller one. The height
    // pushes the subtitle down when the name wraps.
    const int titleHeight = drawCentredText(painter, text, EnvManager::displayName(),
                                            size.width() > size.height() ? wideTitlePoints : narrowTitlePoints, QFont::DemiBold);
    // Set after the title is drawn, so it dims the subtitle alone.
    painter.setOpacity(subtitleOpacity);
    drawCentredText(painter, text.translated(0, titleHeight + space(3)), subtitle, subtitlePoints, QFont::Normal);
    return picture;
}

QString platformIdentifier()
{
    static const QHash<QString, QString> names{
        {u"i386"_s, u"x86"_s}, {u"x86_64"_s, u"x64"_s}, {u"ia64"_s, u"Intel Itanium Processor Family (IPF)"_s}};
    // An architecture outside the table, such as arm64, gets the unknown text.
    return names.value(QSysInfo::currentCpuArchitecture(), u"Unknown platform type"_s);
}

} // namespace

QString shortTitle()
{
    return u"%1 %2 %3"_s.arg(EnvManager::displayCompany(), EnvManager::displayName(), releaseText());
}

QString title()
{
    QString text = shortTitle();
    if (EnvManager::isCustomizedProductName()) {
        // toUInt() gives 0 for a text that is not a number, so such a text adds nothing, and
        // neither does update 0.
        if (const unsigned update = EnvManager::appCustomUpdateVN().toUInt())
            text += u", update %1"_s.arg(update);
        if (const QString type = EnvManager::appCustomReleaseType(); !type.isEmpty())
            text += u" (%1 %2)"_s.arg(type, EnvManager::appCustomReleaseTypeN());
    }
    return text + EnvManager::current().getCustomAdditionalInfo();
}

QString linkText()
{
    // The edition's own text replaces all the links. Without it, a link whose target is missing is
    // left out.
    if (const QString own = EnvManager::current().getCustomLinkText(); !own.isEmpty())
        return own;
    QStringList links;
    if (const QString address = help::contactAddress(); !address.isEmpty())
        links << link(QUrl(u"mailto:"_s + address), AboutData::tr("E-mail: %1").arg(address));
    if (const QUrl site = help::makerPage(u"/"_s); site.isValid())
        links << link(site, AboutData::tr("Web: %1").arg(site.host()));
    if (const QString home = help::productHelp(); !home.isEmpty())
        links << link(QUrl::fromLocalFile(home), AboutData::tr("%1 help").arg(EnvManager::displayName()));
    return links.join("<br>"_L1);
}

QString shortCopyright()
{
    if (const QString own = EnvManager::current().getCustomCopyrightTextShort(); !own.isEmpty())
        return own;
    // The date macro ends in the year. Counting from the end matters, because a one-digit day is
    // padded with a second space that would shift the parts.
    const QString buildYear = QString::fromLatin1(__DATE__).section(u' ', -1);
    return AboutData::tr("Copyright © %1 %2").arg(buildYear, EnvManager::displayCompany());
}

QString longCopyright()
{
    if (const QString own = EnvManager::current().getCustomCopyrightTextLong(); !own.isEmpty())
        return own;
    QFile notices(u":/THIRD_PARTY.md"_s);
    // If the resource can't be opened, the text is simply empty.
    return notices.open(QIODevice::ReadOnly) ? plainNotices(QString::fromUtf8(notices.readAll())) : QString();
}

QPixmap splashPicture(qreal density)
{
    const QPixmap own(EnvManager::appCustomSplash({}));
    // A picture that can't be loaded is null and gives way to the drawn one. The density affects
    // the drawn one alone.
    return own.isNull() ? drawPicture(splashSize, density, title()) : own;
}

QPixmap aboutPicture(qreal density)
{
    const QPixmap own(EnvManager::appCustomAboutPicture({}));
    return own.isNull() ? drawPicture(aboutPictureSize, density, {}) : own;
}

QString supportInfo()
{
    // One arg() call fills all the places at once, so a percent sign in the title cannot disturb
    // the later ones.
    return u"Application: %1\nBuild Number: %2\nBuild Date: %3\nPlatform identifier: %4\nOS Version: %5 (%6)\n"_s.arg(
        title(), QString::number(buildNumber), QLatin1StringView(__DATE__ " " __TIME__), platformIdentifier(),
        QSysInfo::prettyProductName(), QSysInfo::kernelVersion());
}

} // namespace Pictora::product
