#pragma once

#include <QString>
#include <QStringList>

namespace ZECore {

struct FileExtensionManager
{
    // The extension that the file should have, with its dot: that of its Mac type and creator codes, unless its name ends in a
    // known one; else that of its name. Only for a name without one is it guessed from the content, which cannot
    // tell a .docx from a .zip. Empty for folders and unknown content.
    static QString getExtension(const QString &path);

    // The target name, with the source's extension appended unless it ends in it.
    static QString adjustNameWithExtension(const QString &source, const QString &target);
};

// The file types offered wherever one is chosen, a value document of type "types": "PcExchange.xml" beside the programs.
class PcExchange
{
public:
    static const PcExchange *createPcExchange(const QString &file); // null when unreadable
    static const PcExchange *instance();                            // until one is read, the built-in list
    QStringList getAllEntries() const { return m_entries; }         // "PDF document (*.pdf)"

private:
    explicit PcExchange(const QStringList &entries);
    const QStringList m_entries;
};

} // namespace ZECore
