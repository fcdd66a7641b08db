/*
 * Lets scripts read, build and save an XML document. The document goes to the base class as a
 * node, which serves the calls that all nodes have, and to m_document for those that concern the
 * whole. Elements are handed out as new objects through the helpers that node.cpp defines.
 */
#include "supportkit/xml/document.h"

#include "corekit/files/known_mounts.h"
#include "platform/file_replacement.h"
#include "supportkit/base/whole_file.h"
#include "supportkit/environment/framework_environment.h"

using namespace Qt::StringLiterals;

ScriptDocument::ScriptDocument(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SDocument &document)
    : ScriptNode(std::move(environment), document), m_document(document)
{
}

std::unique_ptr<FrameworkObject> ScriptDocument::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                        const QVariantList &arguments)
{
    if (arguments.size() > 2)
        return nullptr;
    ZECore::SDocument document;
    if (!arguments.isEmpty()) {
        const QString path = arguments[0].toString();
        const auto content = readWholeFile(path, *environment);
        // This text stands when the file can't be read, since setContent, which could replace it,
        // isn't called then.
        QString error = u"the file can't be read"_s;
        if (!content || !document.setContent(*content, arguments.value(1).toBool(), &error))
            environment->log().log(ZECore::LogType::Warning, u"Can't read XML document %1"_s, u"'%1': %2"_s.arg(path, error));
    }
    // A failed read is only logged. The script still gets a document object, not null.
    return std::make_unique<ScriptDocument>(environment, document);
}

QObject *ScriptDocument::getDocumentElement() const
{
    // Comments or processing instructions can stand before the outermost element, so the first
    // child won't always do.
    for (const ZECore::SNode &child : m_document.childNodes())
        if (child.isElement())
            return newNodeObject(environment(), child);
    return nullptr;
}

QObject *ScriptDocument::createElement(const QString &name)
{
    // getDocumentElement makes a new object for each call. This one serves only as a test, and the
    // unique_ptr deletes it again.
    if (const std::unique_ptr<QObject> first(getDocumentElement()); first) {
        environment()->throwException(u"The document has an outermost element already"_s);
        return nullptr;
    }
    return newElementObject(environment(), m_document, name);
}

QString ScriptDocument::toText() const
{
    return QString::fromUtf8(m_document.getFormattedDoc());
}

bool ScriptDocument::save(const QString &path) const
{
    // The path is checked first; where it can't receive a file, replaceFile isn't called and the
    // script gets false.
    return ZECore::KnownMounts::canReceive(path) && platform::replaceFile(path, m_document.getFormattedDoc());
}

Map *ScriptDocument::createDefaultMap() const
{
    return new Map(environment(), m_document.createDefaultMap());
}
