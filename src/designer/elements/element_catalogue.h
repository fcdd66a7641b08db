#pragma once

#include <QIcon>
#include <QObject>
#include <QStringList>

namespace ZECore {
struct XmlNode;
}

namespace Pictora {

struct ElementType
{
    QString id;
    QString name;
    QString description;
    QString keywords;
    QString group;
    QString position;

    // False when the application behind the element was not found.
    bool available = true;

    // Whether the server can search for the application, and whether its path can be set.
    bool searchable = false;
    bool settable = false;

    QString applicationPath;

    // The server is searching for the application.
    bool isSearched = false;

    // True when a script or a plug-in stands behind the element, which the server can ask about its values.
    bool isScripted = false;

    bool hasApplication() const { return searchable || settable; }
    QIcon picture() const;

    // The name in the user's language.
    QString shownName() const;
};

// True for the tool that draws connections. It is listed among the elements.
bool isConnectionTool(const QString &type);

// Every element type that can be placed: one list for tool box, search, canvas menu, wizard and checks. The built-in ones come
// from their definitions, those of plug-ins and script packages from the server.
class ElementCatalogue : public QObject
{
    Q_OBJECT

public:
    explicit ElementCatalogue(QObject *parent = nullptr);

    // Replaces the types that the server declared before, here and in FlowStaticInfoManager.
    void addServerDeclarations(const QString &uiXml);

    // An empty path means that the application was not found.
    void setApplication(const QString &id, const QString &path);

    // Tells that a search for the applications of these types has begun, or has ended for all of them.
    void setSearched(const QStringList &ids, bool isSearched);

    // In the order of the tool box.
    QStringList groups() const;

    // Sorted by group and position.
    QList<ElementType> elements() const { return m_types; }

    // Ignores case. Null for an unknown id.
    const ElementType *find(const QString &id) const;

    // The types that match any of the terms.
    QList<ElementType> search(const QStringList &terms, bool keywords) const;

signals:
    void changed();

private:
    void addBuiltIn();
    void addDeclared(const QString &group, const ZECore::XmlNode &declaration);
    void add(const ElementType &type);
    void sort();

    QList<ElementType> m_types;

    // The ids of the types that the server has declared.
    QStringList m_declared;
};

} // namespace Pictora
