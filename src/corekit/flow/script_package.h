#pragma once

#include "corekit/xml/xml_node.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZECore {

enum ScriptLanguageFlag { HasJavaScript = 1, HasVBScript = 2, HasAppleScript = 4 };

// What an element made by a script or by a library of the element framework says about itself: an `Object` with ElementFields
// and ConnectionFields. The hidden element fields describe the element (Name, ShortName, FullName, Tooltip, Keywords,
// PositionInElementPane, ExecutionMode, ExecutionGroup, ThirdParty); all others are its properties in a flow. An unreadable or
// empty package has no fields and no functions.
class ScriptPackageDeclaration
{
public:
    static ScriptPackageDeclaration fromPackage(const QString &path);
    static ScriptPackageDeclaration fromXml(const QString &declaration);

    // The declaration as XML.
    QString getText() const;

    // The element's type in flows.
    QString getFormalName() const;

    QString getShortName() const;
    QString getFullName() const;
    QString getTooltip() const;

    // Has the form "Section:position".
    QString getElementPanePosition() const;

    QString getExecutionMode() const;
    QString getExecutionGroup() const;
    QString getElementProperty(const QString &name) const;

    // The definition that flow elements are copied from.
    QString getFlowElementDescription() const;

    // The fields that connections leaving the element get. Empty when there are none.
    QString getInjectedProperties() const;

    bool hasField(const QString &name) const;
    bool isThirdParty() const;

    // The languages for which the package has a script, as a combination of ScriptLanguageFlag.
    int getScriptLanguages() const;

    // The functions that the script text defines.
    QStringList getFunctionsList() const;

    // Puts the prefix in front of the formal and the full name.
    void rename(const QString &prefix);

    // What is wrong with the declaration, with its line where that is known; empty when it is sound.
    QString getError() const { return m_error; }

private:
    const XmlNode *field(const QString &name) const;

    XmlNode m_declaration;
    QString m_script;
    QString m_error;
    int m_languages = 0;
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
