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
    virtual QStringList getElementData(const ZECore::Flow &, const QString &elementId, const QString &connectionId,
                                       const QString &tag, const QString &info) = 0;
    virtual bool isPropertyValid(const ZECore::Flow &, const QString &elementId, const QString &connectionId, const QString &tag,
                                 const QString &value) = 0;
};

// What the designer asks about elements; plug-ins are asked first, then built-in tools. Any thread.
class ElementQuestions
{
public:
    explicit ElementQuestions(const ToolRegistry &);

    QString getUIXml() const; // the tool box rows of all plug-ins
    QStringList getPluginData(const QString &type, const QString &property, const QString &info, const ZECore::Flow *,
                              const QString &elementId, const QString &connectionId = {}) const; // null: not readable
    bool isPropertyValid(const ZECore::Flow &, const QString &elementId, const QString &tag, const QString &value,
                         const QString &connectionId = {}) const;

    bool setApplicationPath(const QString &plugin, const QString &path); // is the plug-in ready now?
    QString searchForApplication(const QString &plugin) const;

private:
    const ToolRegistry &tools_;
};
