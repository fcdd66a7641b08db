#pragma once

#include <QStringList>

class ToolRegistry;

namespace ZECore {
class Flow;
}

// A tool whose element works out lists and checks values itself, from the flow in which it stands. An empty connection: the
// property is the element's own.
class QuestionedElement
{
public:
    virtual ~QuestionedElement() = default;
    virtual QStringList getElementData(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId,
                                       const QString &tag, const QString &info) = 0;
    virtual bool isPropertyValid(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId,
                                 const QString &tag, const QString &value) = 0;
};

// What the designer asks about elements; plug-ins are asked first, then built-in tools. Any thread.
class ElementQuestions
{
public:
    explicit ElementQuestions(const ToolRegistry &tools);

    // The rows of all plug-ins for the designer's elements pane.
    QString getUIXml() const;

    // The values that the designer offers for a property. The flow is null when it could not be read.
    QStringList getPluginData(const QString &type, const QString &property, const QString &info, const ZECore::Flow *flow,
                              const QString &elementId, const QString &connectionId = {}) const;

    bool isPropertyValid(const ZECore::Flow &flow, const QString &elementId, const QString &tag, const QString &value,
                         const QString &connectionId = {}) const;

    // Returns true when the plug-in is ready for use afterwards.
    bool setApplicationPath(const QString &plugin, const QString &path);

    QString searchForApplication(const QString &plugin) const;

private:
    const ToolRegistry &m_tools;
};
