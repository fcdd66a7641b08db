#pragma once

#include <QString>
#include <QStringList>

namespace ZECore {

struct FileExtensionManager {
    static QString getExtension(const QString &path);  // ".pdf" by content, ".jpeg" stays ".jpeg", empty when unknown
    static QString adjustNameWithExtension(const QString &source, const QString &target);
};
class PcExchange {  // the list of file types, a value document of type "types": "PcExchange.xml" beside the programs
public:
    static const PcExchange *createPcExchange(const QString &file), *instance();  // null when unreadable; until one is read, instance() is the built-in list
    QStringList getAllEntries() const;  // "PDF document (*.pdf)"
};

} // namespace ZECore
