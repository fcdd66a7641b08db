#pragma once

#include "corekit/xml/xml_node.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZECore {

// What an element made by a script or by a library of the element framework says about itself: an `Object` with ElementFields
// and ConnectionFields. The hidden element fields describe the element (Name, ShortName, FullName, Tooltip, Keywords,
// PositionInElementPane, ExecutionMode, ExecutionGroup, ThirdParty); all others are its properties in a flow. An unreadable or
// empty package has no fields and no functions.
class ScriptPackageDeclaration
{
public:
    static ScriptPackageDeclaration fromPackage(const QString &path);
    static ScriptPackageDeclaration fromXml(const QString &declaration);

    QString getText() const;       // the declaration
    QString getFormalName() const; // the element's type in flows
    QString getShortName() const;
    QString getFullName() const;
    QString getTooltip() const;
    QString getElementPanePosition() const; // "Section:position"
    QString getExecutionMode() const;
    QString getExecutionGroup() const;
    QString getElementProperty(const QString &) const;
    QString getFlowElementDescription() const; // the definition that flow elements are copied from
    QString getInjectedProperties() const;     // what connections get that leave the element; empty when there is nothing
    bool hasField(const QString &) const;
    bool isThirdParty() const;
    int getScriptLanguages() const;       // 1 JavaScript, 2 VBScript, 4 AppleScript
    QStringList getFunctionsList() const; // the functions that the script text defines
    void rename(const QString &prefix);   // in front of formal and full name

    // What is wrong with the declaration, with its line where that is known; empty when it is sound.
    QString getError() const { return error; }

private:
    const XmlNode *field(const QString &) const;

    XmlNode declaration;
    QString script;
    QString error;
    int languages = 0;
};

// A package is a ZIP of declaration.xml, script.js or script.vbs, and icon.png.
struct ScriptPackageManager
{
    static QString getScriptText(const QString &package, bool &isJavaScript);
    static QByteArray getIconByteArray(const QString &package);
    [[nodiscard]] static bool create(const QString &package, const QString &declaration, const QString &script, bool isJavaScript,
                                     const QByteArray &icon);
};

} // namespace ZECore
