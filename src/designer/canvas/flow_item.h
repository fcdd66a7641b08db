#pragma once

#include "corekit/flow/flow.h"

#include <QGraphicsItem>

#include <optional>

namespace Pictora {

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
        Naming = 256, // its name is being edited
    };
    Q_DECLARE_FLAGS(Marks, Mark)

    int type() const override { return Type; }
    const ZECore::FlowObject &object() const { return m_object; }
    bool isIncomplete() const; // a field or a connection is missing; worked out when it is first painted
    QString id() const { return m_object.getId(); }

    Marks marks() const { return m_marks; }
    void setMark(Mark mark, bool on = true);

    virtual QRectF nameRect() const = 0; // in the scene; null: no name is shown

protected:
    void setObject(const ZECore::FlowObject &object); // of the newest snapshot

private:
    ZECore::FlowObject m_object;
    qsizetype m_connections = -1;
    mutable std::optional<bool> m_isIncomplete;
    Marks m_marks;
};

Q_DECLARE_OPERATORS_FOR_FLAGS(FlowItem::Marks)

} // namespace Pictora
