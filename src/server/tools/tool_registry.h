#pragma once

#include "corekit/element/dawnlit_plugin.h"

#include <QString>
#include <QStringList>

#include <map>
#include <memory>

// Which object carries out which element type. Filled at start-up, const afterwards.
class ToolRegistry
{
public:
    using ToolPtr = std::shared_ptr<IDawnlitPlugin>;
    void addBuiltIn(const QString &elementType, ToolPtr); // unless the customization skips it
    void addPlugin(const QString &name, ToolPtr);
    IDawnlitPlugin *findTool(const QString &elementType) const; // built-in ones first
    IDawnlitPlugin *findPlugin(const QString &elementType) const;
    const std::map<QString, ToolPtr> &plugins() const { return plugins_; }
    bool isKnownElementType(const QString &) const; // also those that no tool carries out: SubmitPoint, MailReceive, Filter ...
    QStringList elementTypes() const, elementTypes(ZECore::TaskCategory) const;

private:
    std::map<QString, ToolPtr> builtIns_, plugins_;
};
