#pragma once

#include <QIcon>
#include <QObject>
#include <QStringList>

namespace Pictora {

struct ElementType
{
    QString id, name, description, keywords, group, position;
    QIcon picture; // greyed when not available
    bool available = true, searchable = false,
         settable = false; // the application behind it: found; can be searched; path can be set
    QString applicationPath;
};

// Every element type that can be placed: one list for tool box, search, canvas menu, wizard and checks.
class ElementCatalogue : public QObject
{
public:
    void addServerDeclarations(const QString &uiXml); // also to FlowStaticInfoManager
    QList<ElementType> elements() const;              // in the order of the tool box
    const ElementType *find(const QString &id) const; // any case
    QList<ElementType> search(const QStringList &terms, bool keywords) const;
signals:
    void changed();
};

struct ResourcesManager
{
    static QString getDefaultsXml(const QString &type); // null when there is none
    static QString getInjectedXml(const QString &type);
    static QIcon getLargeIcon(const QString &type, bool disabled = false);
    static bool isPluginAvailable(const QString &type);
    static QStringList priorityNames();
};

} // namespace Pictora
