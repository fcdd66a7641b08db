#pragma once

#include "corekit/flow/flow.h"

#include <QGraphicsItem>

#include <optional>

namespace Pictora {

// While this lives, flows are painted as they are: without selection, pins, whatever the pointer does, and numbers of jobs, which
// would soon be wrong. For pictures and paper.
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

// What lies above what on the canvas, from the bottom.
enum CanvasLayer { ConnectionLayer = 1, BandLayer, ElementLayer, NameEditorLayer };

// An element or a connection on the canvas. Items only paint and tell what is at a point; they have no children, take no events,
// and change nothing.
class FlowItem : public QGraphicsItem
{
public:
    enum { Type = UserType + 1 };
    enum Mark {
        Selected = 1,
        Hovered = 2,
        // A drag or a new connection would end here.
        Target = 4,
        // A drag or a new connection cannot end here.
        Forbidden = 8,
        SearchHit = 16,
        // It lies on the grey ground of a flow that can't be changed, because it runs or is locked.
        OnGrey = 32,
        // The server or the dashboard reports a problem with it.
        Problem = 64,
        // It is selected while the keyboard focus is elsewhere.
        Rested = 128,
        // Its name is being edited.
        Naming = 256,
        // Its flow runs, so it shows how many jobs wait there.
        Running = 512,
    };
    Q_DECLARE_FLAGS(Marks, Mark)

    int type() const override { return Type; }
    const ZECore::FlowObject &object() const { return m_object; }

    // True when a field or a connection is missing. Computed on first use and cached.
    bool isIncomplete() const;

    // Drops the cached answer of isIncomplete(), for instance when a folder has appeared.
    void recheck();

    QString id() const { return m_object.getId(); }

    // The number of connections of an element.
    qsizetype connections() const { return m_connections; }

    Marks marks() const { return PlainLook::isOn() ? m_marks & OnGrey : m_marks; }
    void setMark(Mark mark, bool on = true);

    // A point of the scene at which the item can be clicked.
    virtual QPointF center() const = 0;

    virtual bool hasNameAt(const QPointF &scenePoint) const = 0;

    // The middle of where the name is or would be, in scene coordinates.
    virtual QPointF namePlace() const = 0;

protected:
    // Takes the object from the newest snapshot.
    void setObject(const ZECore::FlowObject &object, qsizetype connections = 0);

    // False below a third of the full size, where texts and marks are unreadable.
    static bool showsDetails(const QPainter &painter);

private:
    ZECore::FlowObject m_object;
    qsizetype m_connections = -1;
    mutable std::optional<bool> m_isIncomplete;
    Marks m_marks;
};

Q_DECLARE_OPERATORS_FOR_FLAGS(FlowItem::Marks)

} // namespace Pictora
