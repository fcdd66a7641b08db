#pragma once

#include "corekit/element/dawnlit_plugin.h"

#include <QString>

#include <map>
#include <memory>

// Which object carries out which element type. Filled at start-up, const afterwards.
class ToolRegistry
{
public:
    using ToolPtr = std::shared_ptr<IDawnlitPlugin>;

    // Does nothing when the customization leaves this type out.
    void addBuiltIn(const QString &elementType, ToolPtr);

    void addPlugin(const QString &name, ToolPtr);

    // Built-in tools take precedence over plug-ins.
    IDawnlitPlugin *findTool(const QString &elementType) const;

    IDawnlitPlugin *findPlugin(const QString &elementType) const;
    const std::map<QString, ToolPtr> &plugins() const { return m_plugins; }

    // Also true for the types that no tool carries out, such as SubmitPoint, MailReceive and Filter.
    bool isKnownElementType(const QString &elementType) const;

private:
    std::map<QString, ToolPtr> m_builtIns;
    std::map<QString, ToolPtr> m_plugins;
};
