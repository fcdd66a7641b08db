#pragma once

#include <QString>
#include <QStringList>

namespace ZECore {

struct FileExtensionManager
{
    static QString getExtension(const QString &path); // ".pdf" by content, ".jpeg" stays ".jpeg", empty when unknown
    static QString adjustNameWithExtension(const QString &source, const QString &target);
};

// The file types offered wherever one is chosen, a value document of type "types": "PcExchange.xml" beside the programs.
class PcExchange
{
public:
    static const PcExchange *createPcExchange(const QString &file); // null when unreadable
    static const PcExchange *instance();                            // until one is read, the built-in list
    QStringList getAllEntries() const { return entries_; }          // "PDF document (*.pdf)"

private:
    explicit PcExchange(const QStringList &entries);
    const QStringList entries_;
};

} // namespace ZECore
