#pragma once

#include "supportkit/xml/node.h"

// An XML document: read from a file, or new. Nothing is fetched from the network, and no entity from another file.
class ScriptDocument : public ScriptNode
{
    Q_OBJECT
    Q_CLASSINFO("getDocumentElement", "The outermost element; null in an empty document.")
    Q_CLASSINFO("createElement", "Makes the outermost element of an empty document, and answers it.")
    Q_CLASSINFO("toText", "The document as text.")
    Q_CLASSINFO("save", "Writes the document to a file; true when that was possible.")
    Q_CLASSINFO("createDefaultMap", "A map with the prefixes of the outermost element; its default namespace is "
                                    "default_tidewell_ns.")
public:
    ScriptDocument(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SDocument &document);

    // The constructor for scripts; it optionally takes a path. A second argument asks for indented text, which a document always
    // gives.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE QObject *getDocumentElement() const;
    Q_INVOKABLE QObject *createElement(const QString &name);
    Q_INVOKABLE QString toText() const;
    Q_INVOKABLE bool save(const QString &path) const;
    Q_INVOKABLE Map *createDefaultMap() const;

private:
    ZECore::SDocument m_document;
};
