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
    QString id, name, description, keywords, group, position;
    bool available = true;                     // the application behind it was found
    bool searchable = false, settable = false; // the server can search for it; its path can be set
    QString applicationPath;

    bool hasApplication() const { return searchable || settable; }
    QIcon picture() const;
    QString shownName() const; // translated
};

// Every element type that can be placed: one list for tool box, search, canvas menu, wizard and checks. The built-in ones come
// from their definitions, those of plug-ins and script packages from the server.
class ElementCatalogue : public QObject
{
    Q_OBJECT

public:
    explicit ElementCatalogue(QObject *parent = nullptr);

    void addServerDeclarations(const QString &uiXml);            // in the place of earlier ones; also to FlowStaticInfoManager
    void setApplication(const QString &id, const QString &path); // empty: it was not found

    QStringList groups() const;                                               // in the order of the tool box
    QList<ElementType> elements() const { return m_types; }                   // by group and position
    const ElementType *find(const QString &id) const;                         // any case
    QList<ElementType> search(const QStringList &terms, bool keywords) const; // any term is enough

signals:
    void changed();

private:
    void addBuiltIn();
    void addDeclared(const QString &group, const ZECore::XmlNode &declaration);
    void add(const ElementType &type);
    void sort();

    QList<ElementType> m_types;
    QStringList m_declared; // ids that the server has told
};

} // namespace Pictora
