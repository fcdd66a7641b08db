#pragma once

#include "corekit/flow/flow_object.h"

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QString>

#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace ZECore {

struct XmlNode;

// A checksum of a flow as text.
QByteArray versionOf(const QString &flowXml);

// Elements, connections and a header. While it is edited, one thread uses it; a frozen flow never changes again, and any
// number of threads read it without a lock. To change a frozen flow: clone, edit, freeze, put the new one in its place.
class Flow : public std::enable_shared_from_this<Flow>
{
    // Keeps the constructor for the factory functions, since a flow is always owned by a shared_ptr.
    struct Private
    {
    };

public:
    // Null when the file is unreadable, empty or no flow.
    static std::shared_ptr<Flow> open(const QString &path);

    static std::shared_ptr<Flow> openFromString(const QString &xml);
    static std::shared_ptr<Flow> createEmptyFlow(const QString &name);
    explicit Flow(Private);
    ~Flow();

    // An editable copy with the same ids. Fields are shared until they are written.
    std::shared_ptr<Flow> clone() const;

    // Makes the flow read-only for good and builds its lookup tables.
    FlowPtr freeze();

    [[nodiscard]] bool save(const QString &path) const;

    // A renewed time stamp is also set in this object.
    [[nodiscard]] bool save(const QString &path, bool renewTimeStamp);

    QString toXmlString() const;

    // The checksum of that text. It is worked out once, so only a frozen flow may be asked.
    QByteArray version() const;

    // A flow on its way to the server may name the version there that it replaces. It is never stored with that.
    void setReplacedVersion(const QByteArray &version);
    QByteArray takeReplacedVersion();

    QString getId() const;
    QString getFlowName() const;

    // The name under which the flow was opened, else "Flow_<id>.xml", without a folder.
    QString getFileName() const;

    QString getFolderName() const;

    // Invalid when the flow has none, which counts as oldest.
    QDateTime getTimeStamp() const;

    // The flow's own folder in the backing folder. Empty when the flow's folder name would lead elsewhere.
    QString getFlowBaseFolder(const QString &backingFolder) const;

    void setId(const QString &id);
    void setFlowName(const QString &name);
    void setFileName(const QString &name);
    void setFolderName(const QString &name);
    void removeFolderName();

    // Rewrites all stored paths at or below `from`, comparing whole components. True when there were any.
    bool updatePath(const QString &from, const QString &to);

    // Holds the fields of the flow itself: Name, Description, Locked, LastObjId, ImagePath and others.
    FlowObject getHeader() const;

    FlowObject getFlowObject(const QString &id) const;

    // In stored order, which routing depends on.
    QList<FlowObject> getFlowObjects() const;

    QList<FlowObject> getFlowObjects(const QString &type) const;
    QList<FlowObject> getFlowObjects(ElementType type) const;

    // Only those that lead to an element.
    QList<FlowObject> getOutgoingConnections(const QString &id) const;

    QList<FlowObject> getIncomingConnections(const QString &id) const;

    // The id of the element whose folder holds the path, or empty.
    QString findFolderObjectId(const QString &path) const;

    // Adds an object under a new id. Null when the definition cannot be read.
    FlowObject createFromXml(const QString &definition);

    // Adds a copy, which keeps its id when that is set and free.
    FlowObject createFlowObject(const FlowObject &);

    // An element is removed together with its connections.
    void removeFlowObject(const QString &id);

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
    FlowObject addNew(std::shared_ptr<ObjectData>);
    void remove(const QList<FlowObject> &);
    QString takeNewId();
    void rememberIds();
    QString rootAttribute(const QString &name) const;

    // The attributes of the root: FlowId, FlowFolder and TimeStamp.
    std::vector<std::pair<QString, QString>> m_attributes;

    std::shared_ptr<ObjectData> m_header;
    std::vector<std::shared_ptr<ObjectData>> m_objects;
    QString m_fileName;

    // Null until the next query or freeze() builds them, and again after most changes. A removal keeps them up to date.
    mutable std::unique_ptr<Tables> m_lookup;
    mutable std::once_flag m_versionKnown;
    mutable QByteArray m_version;

    // True while LastObjId is known not to be below any id.
    mutable bool m_idsAreCounted = false;

    bool m_frozen = false;
};

} // namespace ZECore
