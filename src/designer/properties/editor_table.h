#pragma once

#include "designer/properties/property.h"

#include <functional>

namespace GuiLib {

struct EditorRow
{ // one row an editor id
    enum Kind { Fixed, Dialog, Chooser, Program, Mark } kind;
    const char *id, *title, *folderTitle, *help, *value;
};
const EditorRow *editorRow(const QString &id); // "choosefile|..." finds "choosefile"
QString editorTitle(const QString &id, const QString &type);
QString editorToolTip(const QString &id, const QString &type, const QString &ownerType, const QString &tag);
QStringList sortEditorIds(const QStringList &ids); // the order of the table

struct EditorRequest
{ // one value to be edited
    QString editorId, value, title, help, propertyType, currentEditor, ownerType, tag, name;
    QMap<QString, QString> otherFields;
    std::shared_ptr<IPropertyParent> owner;
};
using EditorRunner = std::function<QFuture<EditedValue>(EditorRequest)>;

} // namespace GuiLib
