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
    // Reads the list, which instance() returns from then on. Null when the file can't be read.
    static const PcExchange *createPcExchange(const QString &file);

    // The built-in list until one has been read.
    static const PcExchange *instance();

    // Texts such as "PDF document (*.pdf)".
    QStringList getAllEntries() const { return m_entries; }

private:
    explicit PcExchange(const QStringList &entries);
    const QStringList m_entries;
};

} // namespace ZECore
