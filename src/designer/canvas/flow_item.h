#pragma once

#include "corekit/flow/flow.h"

#include <QGraphicsItem>

#include <optional>

namespace Pictora {

// While this lives, flows are painted as they are: without selection, pins and whatever the pointer does. For pictures and paper.
class PlainLook
{
public:
    PlainLook() { ++s_count; }
    ~PlainLook() { --s_count; }
    PlainLook(const PlainLook &) = delete;
    static bool isOn() { return s_count > 0; }

private:
    static inline int s_count = 0;
};

// An element or a connection on the canvas. Items only paint and tell what is at a point; they have no children, take no events,
// and change nothing.
class FlowItem : public QGraphicsItem
{
public:
    enum { Type = UserType + 1 };
    enum Mark {
        Selected = 1,
        Hovered = 2,
        Target = 4,    // where a drag or a new connection would end
        Forbidden = 8, // where it cannot
        SearchHit = 16,
        Problem = 64, // the server or the dashboard names it
        Rested = 128, // selected, while the keyboard is elsewhere
        Running = 32, // on the ground of a flow that runs
        Naming = 256, // its name is being edited
    };
    Q_DECLARE_FLAGS(Marks, Mark)

    int type() const override { return Type; }
    const ZECore::FlowObject &object() const { return m_object; }
    bool isIncomplete() const; // a field or a connection is missing; worked out when it is first painted
    void recheck();            // a folder that it names has appeared
    QString id() const { return m_object.getId(); }
    qsizetype connections() const { return m_connections; } // of an element

    Marks marks() const { return PlainLook::isOn() ? m_marks & Running : m_marks; }
    void setMark(Mark mark, bool on = true);

    virtual QPointF center() const = 0; // in the scene, on what can be clicked
    virtual bool hasNameAt(const QPointF &scenePoint) const = 0;
    virtual QPointF namePlace() const = 0; // its middle, in the scene: where the name is, or would be

protected:
    void setObject(const ZECore::FlowObject &object, qsizetype connections = 0); // of the newest snapshot
    static bool showsDetails(const QPainter &painter); // texts and marks: below a third of the full size nobody reads them

private:
    ZECore::FlowObject m_object;
    qsizetype m_connections = -1;
    mutable std::optional<bool> m_isIncomplete;
    Marks m_marks;
};

Q_DECLARE_OPERATORS_FOR_FLAGS(FlowItem::Marks)

} // namespace Pictora
