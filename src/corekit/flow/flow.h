#pragma once

#include "corekit/flow/flow_object.h"

#include <QDateTime>
#include <QList>
#include <QString>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace ZECore {

struct XmlNode;

// Elements, connections and a header. While it is edited, one thread uses it; a frozen flow never changes again, and any
// number of threads read it without a lock. To change a frozen flow: clone, edit, freeze, put the new one in its place.
class Flow : public std::enable_shared_from_this<Flow>
{
    struct Private
    {
    }; // flows are always owned by a shared_ptr

public:
    static std::shared_ptr<Flow> open(const QString &path); // null: unreadable, empty, no flow
    static std::shared_ptr<Flow> openFromString(const QString &xml);
    static std::shared_ptr<Flow> createEmptyFlow(const QString &name);
    explicit Flow(Private);
    ~Flow();

    std::shared_ptr<Flow> clone() const; // ids kept; fields are shared until written
    FlowPtr freeze();                    // read-only from now on, with look-up tables
    bool isFrozen() const { return frozen; }
    [[nodiscard]] bool save(const QString &path) const;
    [[nodiscard]] bool save(const QString &path, bool renewTimeStamp); // the stamp is renewed here, too
    QString toXmlString() const;

    QString getId() const;
    QString getFlowName() const;
    QString getFileName() const; // the name it was opened under, else "Flow_<id>.xml"; no folder
    QString getFolderName() const;
    QDateTime getTimeStamp() const;                                // none counts as oldest
    QString getFlowBaseFolder(const QString &backingFolder) const; // empty unless it lies there
    void setId(const QString &);
    void setFlowName(const QString &);
    void setFileName(const QString &);
    void setFolderName(const QString &);
    void removeFolderName();
    bool updatePath(const QString &from,
                    const QString &to); // all stored paths at or below `from`, whole components; true: there were some

    FlowObject getHeader() const; // Name, Description, Locked, LastObjId, ImagePath ...
    FlowObject getFlowObject(const QString &id) const;
    QList<FlowObject> getFlowObjects() const; // stored order, which routing depends on
    QList<FlowObject> getFlowObjects(const QString &type) const;
    QList<FlowObject> getFlowObjects(ElementType type) const;
    QList<FlowObject> getOutgoingConnections(const QString &id) const;
    QList<FlowObject> getIncomingConnections(const QString &id) const;
    QString findFolderObjectId(const QString &path) const; // the element whose folder holds the path

    FlowObject createFromXml(const QString &definition); // new object, always a new id; null for bad text
    FlowObject createFlowObject(const FlowObject &);     // a copy; keeps its id when that is set and free
    void removeFlowObject(const QString &id);            // an element takes its connections along
    void removeIncomingConnections(const QString &id);
    void removeOutgoingConnections(const QString &id);

private:
    friend class FlowObject;
    friend class FlowObjectField;
    struct Tables;
    static std::shared_ptr<Flow> fromXml(const std::optional<XmlNode> &root);
    XmlNode toXml() const;
    const Tables &tables() const;
    void forgetTables() const;
    void forgetIds() const;
    bool beginChange(const char *place) const;
    FlowObject handle(const std::shared_ptr<ObjectData> &) const;
    QList<FlowObject> handles(const std::vector<std::shared_ptr<ObjectData>> &) const;
    FlowObject add(std::shared_ptr<ObjectData>, const QString &id);
    void remove(const QList<FlowObject> &);
    QString takeNewId();
    void rememberIds();
    QString rootAttribute(const QString &name) const;

    std::vector<std::pair<QString, QString>> attributes; // of the root: FlowId, FlowFolder, TimeStamp
    std::shared_ptr<ObjectData> header;
    std::vector<std::shared_ptr<ObjectData>> objects;
    QString fileName;
    mutable std::unique_ptr<const Tables> lookup; // dropped by a change, made by the next question or by freeze()
    mutable bool idsAreCounted = false;           // LastObjId is not below any id
    bool frozen = false;
};

} // namespace ZECore
