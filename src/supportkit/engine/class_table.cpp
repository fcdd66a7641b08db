/*
 * Holds the table of classes that scripts know and answers questions about it. Each entry ties a
 * script name to the Qt meta-object that describes its members and, where there are any, to the
 * functions that construct an object or the holder of its static functions. Names of script
 * functions are read from the meta-objects, so an invokable function added to a class needs no
 * change here, while a new class needs an entry. Several names can share one meta-object, as Node,
 * Text, Comment and Attribute do, so a meta-object doesn't identify an entry.
 */
#include "supportkit/engine/class_table.h"

#include "supportkit/datasets/dataset_xml.h"
#include "supportkit/datasets/dataset_xmp.h"
#include "supportkit/io/byte_array.h"
#include "supportkit/io/dir.h"
#include "supportkit/io/file.h"
#include "supportkit/io/file_statistics.h"
#include "supportkit/io/process.h"
#include "supportkit/network/data_source.h"
#include "supportkit/network/soap.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/occurrence.h"
#include "supportkit/objects/tidewell.h"
#include "supportkit/xml/document.h"

#include <QMetaMethod>

using namespace Qt::StringLiterals;

namespace {

// Fits ScriptClass::Create for classes whose constructor needs nothing but the call. The arguments
// are ignored, so surplus ones don't lead to null as a misfit may with other creators.
template<class Object>
std::unique_ptr<FrameworkObject> makePlain(const ScriptClass::Call &call, const QVariantList &)
{
    return std::make_unique<Object>(call);
}

// Fits ScriptClass::MakeStatics. The static functions of a script class live in a C++ class of
// their own, such as FileFunctions beside ScriptFile, so they can be called without constructing a
// file.
template<class Functions>
std::unique_ptr<FrameworkObject> makeFunctions(const ScriptClass::Call &call)
{
    return std::make_unique<Functions>(call);
}

// clang-format off
const ScriptClass classes[] = {
    {"Tidewell"_L1, "The root object s: the element in its flow."_L1, &Tidewell::staticMetaObject},
    {"Job"_L1, "A job that the element works on."_L1, &Job::staticMetaObject},
    {"Connection"_L1, "One incoming or outgoing connection of the element."_L1, &Connection::staticMetaObject},
    {"Environment"_L1, "What every function of a script can ask for; s has all of it, too."_L1, &Environment::staticMetaObject},
    {"Occurrence"_L1, "Something that happened to a job on its way."_L1, &Occurrence::staticMetaObject},

    {"File"_L1, "A text file."_L1, &ScriptFile::staticMetaObject, &ScriptFile::create, "path, encoding?"_L1,
     &makeFunctions<FileFunctions>, &FileFunctions::staticMetaObject},
    {"Dir"_L1, "A folder."_L1, &ScriptDir::staticMetaObject, &ScriptDir::create, "path"_L1,
     &makeFunctions<DirFunctions>, &DirFunctions::staticMetaObject},
    {"Process"_L1, "An outside program."_L1, &ScriptProcess::staticMetaObject, &ScriptProcess::create, "program, argument?, ..."_L1,
     &makeFunctions<ProcessFunctions>, &ProcessFunctions::staticMetaObject},
    {"ByteArray"_L1, "Bytes that are no text."_L1, &ScriptByteArray::staticMetaObject, &ScriptByteArray::create, "text or size, encoding?"_L1},
    {"FileStatistics"_L1, "What the content of a file tells about it."_L1, &FileStatistics::staticMetaObject, &FileStatistics::create, "path"_L1},

    {"Document"_L1, "An XML document; empty when the file can't be read."_L1, &ScriptDocument::staticMetaObject, &ScriptDocument::create, "path?"_L1},
    {"Element"_L1, "An element of an XML document."_L1, &ScriptXmlElement::staticMetaObject},
    {"Node"_L1, "Any piece of an XML document."_L1, &ScriptNode::staticMetaObject},
    {"Text"_L1, "A text in an XML document."_L1, &ScriptNode::staticMetaObject},
    {"Comment"_L1, "A comment in an XML document."_L1, &ScriptNode::staticMetaObject},
    {"Attribute"_L1, "An attribute of an XML element."_L1, &ScriptNode::staticMetaObject},
    {"Map"_L1, "Prefixes and their namespaces; also the named values of a SOAP call."_L1, &Map::staticMetaObject, &makePlain<Map>, ""_L1},

    {"Dataset"_L1, "Metadata of a job."_L1, &Dataset::staticMetaObject},
    {"DatasetOpaque"_L1, "Metadata that only scripts understand."_L1, &Dataset::staticMetaObject},
    {"DatasetXML"_L1, "Metadata in XML."_L1, &DatasetXML::staticMetaObject},
    {"DatasetJDF"_L1, "A job ticket in JDF."_L1, &DatasetJDF::staticMetaObject},
    {"DatasetXMP"_L1, "Metadata in XMP."_L1, &DatasetXMP::staticMetaObject},
    {"DatasetEmbeddedXMP"_L1, "The XMP packet inside the job's file, to be changed."_L1, &DatasetEmbeddedXMP::staticMetaObject},

    {"DataSource"_L1, "A connection to a database."_L1, &DataSource::staticMetaObject, &makePlain<DataSource>, ""_L1},
    {"Statement"_L1, "A statement for a database."_L1, &Statement::staticMetaObject, &Statement::create, "dataSource"_L1},
    {"SOAP"_L1, "A service that is asked by SOAP."_L1, &Soap::staticMetaObject, &Soap::create, "endpoint"_L1,
     &makeFunctions<SoapFunctions>, &SoapFunctions::staticMetaObject},

    {"ConnectionList"_L1, "Connections."_L1, &ObjectList::staticMetaObject},
    {"JobList"_L1, "Jobs."_L1, &ObjectList::staticMetaObject},
    {"OccurrenceList"_L1, "Occurrences."_L1, &ObjectList::staticMetaObject},
    {"NodeList"_L1, "Nodes of an XML document."_L1, &ObjectList::staticMetaObject},
    {"AttributeList"_L1, "Attributes of an XML element."_L1, &ObjectList::staticMetaObject},
};
// clang-format on

} // namespace

// A view of the constant table and no copy; it stays valid as long as the program runs.
std::span<const ScriptClass> scriptClasses()
{
    return classes;
}

const ScriptClass *findScriptClass(const QString &name)
{
    // The first match wins, so two names must differ in more than letter case: "file" and "FILE"
    // both find "File". The result points into the table and must not be deleted.
    for (const ScriptClass &entry : classes)
        if (name.compare(entry.name, Qt::CaseInsensitive) == 0)
            return &entry;
    return nullptr;
}

// Needs `base` to be an ancestor of `members`, or the same class, which gives an empty list.
// Signals and slots count as methods, too, so those that a class adds are listed with its
// invokable functions.
QStringList scriptFunctions(const QMetaObject &members, const QMetaObject &base)
{
    QStringList names;
    // Qt numbers inherited methods first. If the base has 5 methods and the class 8 in all, the
    // indices 5, 6 and 7 are the class's own.
    for (int i = base.methodCount(); i < members.methodCount(); ++i) {
        const QString name = QString::fromLatin1(members.method(i).name());
        // Overloads share a name, and Qt's meta-object compiler also records a shorter variant for
        // each default argument: hasLeaf of DatasetXMP appears with and without its map. The check
        // lists such a name once, at its first place.
        if (!names.contains(name))
            names.append(name);
    }
    return names;
}
