#include "corekit/flow/script_package.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/text/encode.h"
#include "platform/file_replacement.h"
#include "platform/regular_file.h"

#include <QMap>
#include <QRegularExpression>

#include <archive.h>
#include <archive_entry.h>

#include <algorithm>
#include <cstring>
#include <memory>

using namespace Qt::StringLiterals;

namespace ZECore {

// The file

namespace {

constexpr qint64 largestEntry = 64 << 20; // A hostile package could otherwise exhaust the memory.

constexpr size_t packageBlockBytes = 16384;
constexpr mode_t packageEntryRights = 0644;

struct ScriptLanguage
{
    ScriptLanguageFlag mark;
    const char *fileName;
};
constexpr ScriptLanguage scriptLanguages[] = {
    {HasJavaScript, "script.js"}, {HasVBScript, "script.vbs"}, {HasAppleScript, "script.applescript"}};
constexpr char declarationName[] = "declaration.xml";
constexpr char iconName[] = "icon.png";
constexpr const char *entryNames[] = {declarationName, iconName, "script.js", "script.vbs", "script.applescript"};

std::optional<QByteArray> readCurrentEntry(archive *package)
{
    QByteArray content;
    char buffer[packageBlockBytes];
    for (;;) {
        const la_ssize_t length = archive_read_data(package, buffer, sizeof buffer);
        if (length == 0)
            return content;
        if (length < 0 || content.size() + length > largestEntry)
            return std::nullopt;
        content.append(buffer, length);
    }
}

// Many file managers pack a folder when they are asked to pack what is in it.
bool isEntry(const char *entryName, const char *name)
{
    const char *slash = entryName ? strchr(entryName, '/') : nullptr;
    return entryName && qstricmp(slash ? slash + 1 : entryName, name) == 0;
}

// What we use of a package.
struct PackageContent
{
    QMap<QByteArray, QByteArray> entries;

    // Why the file can't be opened.
    QString refusal;
};

PackageContent readPackage(const QString &path)
{
    PackageContent content;
    const std::unique_ptr<archive, decltype(&archive_read_free)> package(archive_read_new(), archive_read_free);
    archive_read_support_format_zip(package.get());
    platform::RegularFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        content.refusal = file.errorString();
        return content;
    }
    if (archive_read_open_fd(package.get(), file.handle(), packageBlockBytes) != ARCHIVE_OK)
        return content;
    for (archive_entry *entry = nullptr; archive_read_next_header(package.get(), &entry) == ARCHIVE_OK;) {
        const auto name =
            std::ranges::find_if(entryNames, [&](const char *wanted) { return isEntry(archive_entry_pathname(entry), wanted); });
        if (name == std::end(entryNames) || content.entries.contains(*name))
            continue;
        if (const std::optional<QByteArray> bytes = readCurrentEntry(package.get()))
            content.entries.insert(*name, *bytes);
    }
    return content;
}

// A share that has just fallen silent still tells from a cache that the file exists, and then never lets it be read.
PackageContent contentOf(const QString &path)
{
    const auto content = FileHandler::isReachable(path) ? FileHandler::ask(readPackage, path) : std::nullopt;
    return content.value_or(PackageContent());
}

QString scriptIn(const PackageContent &package, bool &isJavaScript)
{
    for (const ScriptLanguage &language : scriptLanguages) {
        isJavaScript = language.mark == HasJavaScript;
        if (package.entries.contains(language.fileName))
            // Old Macintosh editors end lines with a carriage return alone.
            return Helmfern::Encode::decodeUnicodeOrLocal(package.entries[language.fileName])
                .replace("\r\n"_L1, "\n"_L1)
                .replace(u'\r', u'\n');
    }
    isJavaScript = false;
    return {};
}

la_ssize_t appendBytes(archive *, void *bytes, const void *buffer, size_t length)
{
    static_cast<QByteArray *>(bytes)->append(static_cast<const char *>(buffer), qsizetype(length));
    return la_ssize_t(length);
}

bool writeEntry(archive *package, const char *name, const QByteArray &content)
{
    const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(archive_entry_new(), archive_entry_free);
    archive_entry_set_pathname(entry.get(), name);
    archive_entry_set_size(entry.get(), content.size());
    archive_entry_set_filetype(entry.get(), AE_IFREG);
    archive_entry_set_perm(entry.get(), packageEntryRights);
    return archive_write_header(package, entry.get()) == ARCHIVE_OK &&
           archive_write_data(package, content.constData(), size_t(content.size())) == content.size();
}

} // namespace

QString ScriptPackageManager::getScriptText(const QString &package, bool &isJavaScript)
{
    return scriptIn(contentOf(package), isJavaScript);
}

QByteArray ScriptPackageManager::getIconByteArray(const QString &package)
{
    return contentOf(package).entries.value(iconName);
}

bool ScriptPackageManager::create(const QString &path, const QString &declaration, const QString &script, bool isJavaScript,
                                  const QByteArray &icon)
{
    QByteArray bytes;
    const std::unique_ptr<archive, decltype(&archive_write_free)> package(archive_write_new(), archive_write_free);
    archive_write_set_format_zip(package.get());
    const bool written = archive_write_open(package.get(), &bytes, nullptr, appendBytes, nullptr) == ARCHIVE_OK &&
                         writeEntry(package.get(), declarationName, declaration.toUtf8()) &&
                         writeEntry(package.get(), isJavaScript ? "script.js" : "script.vbs", script.toUtf8()) &&
                         (icon.isEmpty() || writeEntry(package.get(), iconName, icon)) &&
                         archive_write_close(package.get()) == ARCHIVE_OK;
    return written && platform::replaceFile(path, bytes);
}

// The declaration

ScriptPackageDeclaration ScriptPackageDeclaration::fromXml(const QString &text)
{
    ScriptPackageDeclaration result;
    // The text has been decoded, whatever encoding its first line names.
    static const QRegularExpression firstLine(uR"(^\s*<\?xml[^>]*\?>)"_s);
    QString syntaxError;
    std::optional<XmlNode> declaration = XmlNode::parse(QString(text).remove(firstLine).toUtf8(), &syntaxError);
    if (declaration && declaration->name == "Object"_L1)
        result.m_declaration = std::move(*declaration);
    if (!declaration)
        result.m_error = "declaration.xml: "_L1 + syntaxError;
    else if (result.getFormalName().trimmed().isEmpty())
        result.m_error = u"declaration.xml: Object/ElementFields/Name is missing or empty"_s;
    return result;
}

ScriptPackageDeclaration ScriptPackageDeclaration::fromPackage(const QString &path)
{
    const PackageContent package = contentOf(path);
    const bool isDeclared = package.entries.contains(declarationName);
    ScriptPackageDeclaration result = isDeclared
                                          ? fromXml(Helmfern::Encode::decodeUnicodeOrLocal(package.entries[declarationName]))
                                          : ScriptPackageDeclaration();
    if (!isDeclared)
        result.m_error = package.refusal.isEmpty() ? u"declaration.xml is missing"_s : package.refusal;
    for (const ScriptLanguage &language : scriptLanguages) {
        if (package.entries.contains(language.fileName))
            result.m_languages |= language.mark;
    }
    bool isJavaScript = false;
    result.m_script = scriptIn(package, isJavaScript);
    return result;
}

const XmlNode *ScriptPackageDeclaration::field(const QString &name) const
{
    const XmlNode *fields = m_declaration.child(u"ElementFields"_s);
    return fields ? fields->child(name) : nullptr;
}

QString ScriptPackageDeclaration::getElementProperty(const QString &name) const
{
    const XmlNode *node = field(name);
    return node ? node->text : QString();
}

static QString firstFilled(const QString &text, const QString &other)
{
    return text.isEmpty() ? other : text;
}

QString ScriptPackageDeclaration::getText() const
{
    return m_declaration.name.isEmpty() ? QString() : QString::fromUtf8(m_declaration.toXml(1, true));
}

QString ScriptPackageDeclaration::getFormalName() const
{
    return getElementProperty(u"Name"_s);
}

QString ScriptPackageDeclaration::getShortName() const
{
    return firstFilled(getElementProperty(u"ShortName"_s), getFormalName());
}

QString ScriptPackageDeclaration::getFullName() const
{
    return firstFilled(getElementProperty(u"FullName"_s), getFormalName());
}

QString ScriptPackageDeclaration::getTooltip() const
{
    return getElementProperty(u"Tooltip"_s);
}

QString ScriptPackageDeclaration::getElementPanePosition() const
{
    return getElementProperty(u"PositionInElementPane"_s);
}

QString ScriptPackageDeclaration::getExecutionMode() const
{
    return getElementProperty(u"ExecutionMode"_s);
}

QString ScriptPackageDeclaration::getExecutionGroup() const
{
    return getElementProperty(u"ExecutionGroup"_s);
}

bool ScriptPackageDeclaration::hasField(const QString &name) const
{
    return field(name);
}

bool ScriptPackageDeclaration::isThirdParty() const
{
    return getElementProperty(u"ThirdParty"_s) == "Yes"_L1;
}

int ScriptPackageDeclaration::getScriptLanguages() const
{
    return m_languages;
}

void ScriptPackageDeclaration::rename(const QString &prefix)
{
    for (XmlNode &fields : m_declaration.children) {
        for (XmlNode &node : fields.children) {
            if (fields.name == "ElementFields"_L1 && (node.name == "Name"_L1 || node.name == "FullName"_L1))
                node.text.prepend(prefix);
        }
    }
}

// What a text or a comment says defines nothing. A slash that follows an operator begins a regular expression, in which quotes,
// "/*" and "//" mean nothing.
static QString codeOnly(const QString &script, bool isJavaScript)
{
    static const QRegularExpression javaScript(
        uR"((?<=[(,=:[!&|?{};]|[(,=:[!&|?{};] |return )/(?![/*])(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\\n[])+/|)"
        uR"("(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\.|[^`\\])*`|//[^\n]*|/\*.*?\*/)"_s,
        QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression basic(uR"("[^"\n]*"|'[^\n]*)"_s);
    return QString(script).replace(isJavaScript ? javaScript : basic, u" "_s);
}

QStringList ScriptPackageDeclaration::getFunctionsList() const
{
    static const QRegularExpression javaScript(
        uR"(\bfunction\s+([\w$]+)\s*\(|(?:^|[;\n}])\s*(?:var\s+|let\s+|const\s+)?([\w$]+)\s*=\s*(?:function\b|)"
        uR"((?:\([^()]*\)|[\w$]+)\s*=>))"_s);
    static const QRegularExpression basic(uR"((?:^|\n|:)\s*(?:(?:public|private)\s+(?:default\s+)?)?(?:sub|function)\s+(\w+))"_s,
                                          QRegularExpression::CaseInsensitiveOption);
    const bool isJavaScript = m_languages & HasJavaScript;
    QStringList names;
    for (const QRegularExpressionMatch &match : (isJavaScript ? javaScript : basic).globalMatch(codeOnly(m_script, isJavaScript)))
        names.append(firstFilled(match.captured(1), match.captured(match.lastCapturedIndex())));
    return names;
}

// Definitions made from it

static XmlNode hiddenField(const QString &name, const QString &value)
{
    XmlNode node{.name = name, .text = value};
    node.setAttribute(u"Editor"_s, u"hide"_s);
    return node;
}

// Fields that every element has or that the framework reads beside its own.
static QList<XmlNode> fieldsOfScriptElement(const QStringList &names)
{
    QList<XmlNode> result;
    const XmlNode definition = FlowStaticInfoManager::instance().getDefinition(u"ScriptElement"_s);
    const XmlNode *object = definition.child(u"Object"_s);
    const XmlNode *fields = object ? object->child(u"Fields"_s) : nullptr;
    for (const QString &name : names) {
        if (const XmlNode *node = fields ? fields->child(name) : nullptr)
            result.append(*node);
    }
    return result;
}

QString ScriptPackageDeclaration::getFlowElementDescription() const
{
    static const QStringList aboutElement = {u"Name"_s,
                                             u"ShortName"_s,
                                             u"FullName"_s,
                                             u"Tooltip"_s,
                                             u"Keywords"_s,
                                             u"Category"_s,
                                             u"LogModuleName"_s,
                                             u"PositionInElementPane"_s,
                                             u"ExecutionMode"_s,
                                             u"ExecutionGroup"_s,
                                             u"ThirdParty"_s,
                                             u"ConnectionType"_s,
                                             u"IncomingConnections"_s,
                                             u"OutgoingConnections"_s};
    const XmlNode *own = m_declaration.child(u"ElementFields"_s);
    if (!own || getFormalName().isEmpty())
        return {};
    XmlNode object{.name = u"Object"_s, .attributes = {{u"Id"_s, {}}, {u"Icon"_s, {}}, {u"Class"_s, u"object"_s}}};
    object.setAttribute(u"LocalizedTagName"_s, getFullName());
    XmlNode &fields = object.add(u"Fields"_s);
    fields.children = {hiddenField(u"Type"_s, getFormalName()),
                       hiddenField(u"Category"_s, firstFilled(getElementProperty(u"Category"_s), u"processor"_s)),
                       hiddenField(u"LogModuleName"_s, firstFilled(getElementProperty(u"LogModuleName"_s), getShortName()))};
    for (const QString &name : {u"ConnectionType"_s, u"IncomingConnections"_s, u"OutgoingConnections"_s}) {
        if (const XmlNode *node = field(name))
            fields.children.push_back(*node);
    }
    for (XmlNode &node : fieldsOfScriptElement({u"Name"_s})) {
        node.text = getFullName();
        fields.children.push_back(node);
    }
    std::ranges::copy_if(own->children, std::back_inserter(fields.children),
                         [&](const XmlNode &node) { return !aboutElement.contains(node.name); });
    const bool concurrent = getExecutionMode() == "Concurrent"_L1;
    for (const XmlNode &node : fieldsOfScriptElement({u"IdleAfterJob"_s, u"NumberOfSlots"_s, u"Xpos"_s, u"Ypos"_s})) {
        if (!fields.child(node.name) && (concurrent || node.name != "NumberOfSlots"_L1))
            fields.children.push_back(node);
    }
    return QString::fromUtf8(object.toXml());
}

QString ScriptPackageDeclaration::getInjectedProperties() const
{
    const XmlNode *own = m_declaration.child(u"ConnectionFields"_s);
    if (!own || own->children.empty())
        return {};
    XmlNode object{.name = u"Object"_s, .attributes = {{u"Class"_s, u"injected"_s}, {u"ObjectType"_s, getFormalName()}}};
    object.setAttribute(u"Base"_s, firstFilled(getElementProperty(u"ConnectionType"_s), u"Move"_s));
    object.add(u"Fields"_s).children = own->children;
    return QString::fromUtf8(object.toXml());
}

} // namespace ZECore
