#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZECore {

class ScriptPackageDeclaration
{ // an unreadable or empty package: no fields, no functions
public:
    static ScriptPackageDeclaration fromPackage(const QString &path), fromXml(const QString &declaration);
    QString getText() const, getFormalName() const, getShortName() const, getFullName() const, getTooltip() const;
    QString getElementPanePosition() const, getExecutionMode() const, getExecutionGroup() const; // "Section:position"
    QString getElementProperty(const QString &) const, getFlowElementDescription() const,
        getInjectedProperties() const;                          // the latter two: XML
    bool hasField(const QString &) const, isThirdParty() const; // the declaration's hidden field ThirdParty is "Yes"
    int getScriptLanguages() const;                             // 1 JavaScript, 2 VBScript, 4 AppleScript
    QStringList getFunctionsList() const;                       // the functions that the script text defines
    void rename(const QString &prefix);                         // in front of formal and full name
};
struct ScriptPackageManager
{
    static QString getScriptText(const QString &package, bool &isJavaScript);
    static QByteArray getIconByteArray(const QString &package);
    static bool create(const QString &package, const QString &declaration, const QString &script, bool isJavaScript,
                       const QByteArray &icon);
};

} // namespace ZECore
