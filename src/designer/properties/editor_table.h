#pragma once

#include "designer/properties/property.h"

#include <QMap>

#include <functional>

namespace GuiLib {

// An editor that field definitions can name. The table has one row an id, in the order in which editors are offered.
struct EditorRow
{
    enum Kind {
        // Gives its value at once.
        Fixed,
        // The value is typed into the cell.
        Inline,
        Dialog,
        // The system's chooser for a file or folder.
        Chooser,
        Program,
        // Is never offered. Most of these say how to show the value.
        Mark
    } kind;
    const char *id;
    const char *title;

    // Folder filters use `folderTitle` and `folderValue` where a row has them.
    const char *folderTitle = nullptr;
    const char *value = nullptr;
    const char *folderValue = nullptr;
    const char *help = nullptr;
};

// Null for an unknown id. "choosefile|..." finds "choosefile".
const EditorRow *editorRow(const QString &id);

QString editorTitle(const QString &id, const QString &type);
QString editorHelp(const QString &id, const QString &type, const QString &ownerType, const QString &tag);

// The ids that are offered, in the order of the table. Marks, and editors that others have superseded, are left out.
QStringList sortEditorIds(const QStringList &ids);

// The value of a Fixed editor, or the one that the Inline editor begins with.
QString fixedValue(const QString &id, const QString &type);

// One value to be edited.
struct EditorRequest
{
    QString editorId;
    QString value;
    QString title;
    QString help;
    QString propertyType;
    QString currentEditor;
    QString ownerType;
    QString tag;
    QString name;

    // For a folder on an FTP server, the fields that tell how to reach the server.
    QMap<QString, QString> otherFields;

    // May be null.
    std::shared_ptr<IPropertyParent> owner;
};

EditorRequest editorRequest(const IProperty &property, const QString &editor);

// Runs an editor. When that is dismissed, it gives the value and its editor as they were.
using EditorRunner = std::function<QFuture<EditedValue>(EditorRequest)>;

} // namespace GuiLib
