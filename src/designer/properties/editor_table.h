#pragma once

#include "designer/properties/property.h"

#include <QMap>

#include <functional>

namespace GuiLib {

// The editors that field definitions name, one row an id, in the order in which they are offered.
struct EditorRow
{
    enum Kind {
        Fixed,  // gives its value at once
        Inline, // typed into the cell
        Dialog,
        Chooser, // of a file or folder
        Program,
        Mark // no editor: says how to show the value
    } kind;
    const char *id, *title, *folderTitle = nullptr, *value = nullptr, *folderValue = nullptr, *help = nullptr;
};
const EditorRow *editorRow(const QString &id); // "choosefile|..." finds "choosefile"; null for an unknown id
QString editorTitle(const QString &id, const QString &type);
QString editorHelp(const QString &id, const QString &type, const QString &ownerType, const QString &tag);
QStringList sortEditorIds(const QStringList &ids);          // the order of the table, without marks
QString fixedValue(const QString &id, const QString &type); // of Fixed editors, and what Inline begins with

struct EditorRequest // one value to be edited
{
    QString editorId, value, title, help, propertyType, currentEditor, ownerType, tag, name;
    QMap<QString, QString> otherFields; // FTPServer and its kin, for a folder on an FTP server
    std::shared_ptr<IPropertyParent> owner;
};
EditorRequest editorRequest(const IProperty &property, const QString &editor);

// Dismissed: the value and its editor as they were.
using EditorRunner = std::function<QFuture<EditedValue>(EditorRequest)>;

} // namespace GuiLib
