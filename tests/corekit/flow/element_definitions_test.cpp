/*
 * Goes through the element definitions known to FlowStaticInfoManager and checks that their fields
 * agree with each other: known types and editors, a starting value among the choices, and
 * dependencies on fields that exist and can take the named values. The two word lists and
 * checkField hold these rules, and the traces name the element and field in a failure. Two more
 * tests cover connections, which are made for a source element and a connection type, and the
 * independence of the objects handed out.
 */
#include "corekit/flow/flow_static_info_manager.h"

#include <gtest/gtest.h>

#include <QFile>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// A definition that uses a new type fails until the type is added here. An empty type and the
// "enum:" types are let through by checkField and do not belong in this list.
const QStringList fieldTypes = {u"string"_s,      u"bool"_s,     u"number"_s,    u"time"_s,       u"path"_s,        u"password"_s,
                                u"accountlist"_s, u"mapeinfo"_s, u"fieldsdef"_s, u"filefilter"_s, u"folderfilter"_s};
// These are compared exactly, case included, and without the part that follows a '|' in the
// definition.
const QStringList editors = {u"none"_s,
                             u"default"_s,
                             u"automatic"_s,
                             u"automanaged"_s,
                             u"nobool"_s,
                             u"allfiles"_s,
                             u"allotherfiles"_s,
                             u"nofiles"_s,
                             u"allfolders"_s,
                             u"allotherfolders"_s,
                             u"nofolders"_s,
                             u"all"_s,
                             u"allother"_s,
                             u"no"_s,
                             u"datamodel"_s,
                             u"jobname"_s,
                             u"systemdata"_s,
                             u"userdata"_s,
                             u"inline"_s,
                             u"description"_s,
                             u"filetype"_s,
                             u"askplugin"_s,
                             u"choosefile"_s,
                             u"choosefolder"_s,
                             u"choosedir"_s,
                             u"external"_s,
                             u"sltextwithvar"_s,
                             u"mltextwithvar"_s,
                             u"conditionwithvar"_s,
                             u"scriptexp"_s,
                             u"patterns"_s,
                             u"filepatterns"_s,
                             u"folderpatterns"_s,
                             u"regexp"_s,
                             u"types"_s,
                             u"stringlist"_s,
                             u"passwdef"_s,
                             u"askplugin2"_s,
                             u"accountsdef"_s,
                             u"einfoedit"_s,
                             u"mapeinfoedit"_s,
                             u"metadatafieldsedit"_s,
                             u"metadatafieldsread"_s,
                             u"scriptermetadatafieldsedit"_s,
                             u"userdatafieldsedit"_s,
                             u"globaldatafieldsedit"_s,
                             u"hide"_s,
                             u"hidden"_s,
                             u"popup"_s};

// An empty result means that the field has no fixed choices. "enum:None;All" loses its first five
// characters and becomes None and All, while a bool stands for Yes and No.
QStringList choices(const FlowObjectField &field)
{
    const QString type = field.getProperty(u"Type"_s);
    return type.startsWith("enum:"_L1) ? type.mid(5).split(u';')
           : type == "bool"_L1         ? QStringList{u"Yes"_s, u"No"_s}
                                       : QStringList();
}

void checkField(const FlowObject &object, const FlowObjectField &field)
{
    SCOPED_TRACE((object.getType() + u'/' + field.getName()).toStdString());
    const QString type = field.getProperty(u"Type"_s);
    EXPECT_TRUE(type.isEmpty() || type.startsWith("enum:"_L1) || fieldTypes.contains(type)) << type;
    // Splitting an empty text still gives one empty entry, which is not in the list, so a field
    // without an editor fails here.
    for (const QString &editor : field.getProperty(u"Editor"_s).split(u';'))
        EXPECT_TRUE(editors.contains(editor.section(u'|', 0, 0))) << editor;
    EXPECT_TRUE(choices(field).isEmpty() || choices(field).contains(field.getValue())) << field.getValue();
    if (!field.getProperty(u"Dependency"_s).isEmpty()) {
        // The master needs choices of its own. If it takes free text, choices returns nothing and
        // each value of the dependency fails. The assertion leaves only checkField, so the
        // remaining fields are still checked.
        const FlowObjectField master = object.getField(field.getProperty(u"Dependency"_s));
        ASSERT_FALSE(master.isNull());
        for (const QString &value : field.getProperty(u"Dependencyvalue"_s).split(u';'))
            EXPECT_TRUE(choices(master).contains(value)) << value;
    }
}

} // namespace

TEST(ElementDefinitions, AreConsistent)
{
    const FlowStaticInfoManager &manager = FlowStaticInfoManager::instance();
    const QStringList types = manager.getTypes();
    // The number has to change along with the set of element types, so a definition that gets lost
    // does not go unnoticed.
    ASSERT_EQ(types.size(), 24);
    for (const QString &type : types) {
        SCOPED_TRACE(type.toStdString());
        const XmlNode definition = manager.getDefinition(type);
        EXPECT_TRUE(QFile::exists(u":/elements/%1.xml"_s.arg(definition.attribute(u"ObjectID"_s))));
        // Connections stop after the file check, because they are built for a pair of types
        // through getStaticConnection, as the next test does.
        if (type == "connection"_L1)
            continue;
        const FlowObject object = manager.getStaticObject(type);
        ASSERT_FALSE(object.isNull());
        EXPECT_EQ(object.getType(), type);
        for (const FlowObjectField &field : object.getFields())
            checkField(object, field);
    }
}

TEST(ElementDefinitions, ConnectionsGetTheFieldsOfTheirSource)
{
    const FlowStaticInfoManager &manager = FlowStaticInfoManager::instance();
    // The first argument is the type of the source element, the second the type of the connection,
    // and the second is what getType gives back.
    const FlowObject connection = manager.getStaticConnection(u"FTPSend"_s, u"TrafficLight"_s);
    EXPECT_EQ(connection.getType(), u"TrafficLight"_s);
    EXPECT_TRUE(connection.getFieldAsBool(u"Success"_s));
    EXPECT_EQ(connection.getField(u"Error"_s).getProperty(u"AvailableFor"_s), u"Data"_s);
    EXPECT_FALSE(manager.getStaticConnection(u"Folder"_s, u"Filter"_s).hasField(u"IncludeFolderMask"_s));
    // A pair that makes no connection, such as a Folder as the connection type, gives a null
    // object, as an unknown element type does.
    EXPECT_TRUE(manager.getStaticConnection(u"Folder"_s, u"Folder"_s).isNull());
    EXPECT_TRUE(manager.getStaticObject(u"Unheard"_s).isNull());
}

TEST(ElementDefinitions, HandedOutObjectsArePrivate)
{
    const FlowStaticInfoManager &manager = FlowStaticInfoManager::instance();
    FlowObject folder = manager.getStaticObject(u"Folder"_s);
    // getField returns a handle, so setting the value changes the folder itself. The manager's own
    // object must keep its name, and the lower-case lookup shows that case does not matter in a
    // type.
    folder.getField(u"Name"_s).setValue(u"Mine"_s);
    EXPECT_EQ(folder.getName(), u"Mine"_s);
    EXPECT_EQ(manager.getStaticObject(u"folder"_s).getName(), u"Folder"_s);
}
