#pragma once

#include "corekit/flow/flow_object.h"

#include <QDateTime>
#include <QList>
#include <QString>

#include <memory>

namespace ZECore {

class Flow : public std::enable_shared_from_this<Flow> {
public:
    static std::shared_ptr<Flow> open(const QString &path), openFromString(const QString &xml);  // null: unreadable, empty, no flow
    static std::shared_ptr<Flow> createEmptyFlow(const QString &name);
    std::shared_ptr<Flow> clone() const;  // ids kept; fields are shared until written
    FlowPtr freeze();  // read-only from now on, with look-up tables
    bool save(const QString &path, bool renewTimeStamp) const;
    QString toXmlString() const, getId() const, getFlowName() const, getFileName() const, getFolderName() const;
    void setId(const QString &), setFlowName(const QString &), setFolderName(const QString &), removeFolderName();
    QDateTime getTimeStamp() const;  // none counts as oldest
    QString getFlowBaseFolder(const QString &backingFolder) const;  // empty without folder name
    bool updatePath(const QString &from, const QString &to);  // all stored paths at or below `from`, whole components
    FlowObject getHeader() const, getFlowObject(const QString &id) const;  // Name, Description, Locked, LastObjId, ImagePath ...
    QList<FlowObject> getFlowObjects() const, getFlowObjects(const QString &type) const;  // stored order, which routing depends on
    QList<FlowObject> getOutgoingConnections(const QString &id) const, getIncomingConnections(const QString &id) const;
    QString findFolderObjectId(const QString &path) const;  // the element whose folder holds the path
    FlowObject createFromXml(const QString &definition);  // new object, always a new id; null for bad text
    FlowObject createFlowObject(const FlowObject &);  // a copy; keeps its id when that is set and free
    void removeFlowObject(const QString &id);  // an element takes its connections along
    void removeIncomingConnections(const QString &id), removeOutgoingConnections(const QString &id);
};

} // namespace ZECore
