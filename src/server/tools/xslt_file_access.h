#pragma once

#include "platform/regular_file.h"

#include <QSet>
#include <QStringList>

#include <libxslt/xsltInternals.h>

#include <memory>
#include <optional>

struct SettingsValues;

namespace ZECore {
class ILogInterface;
}

// Decides which files libxml2 and libxslt may read on this thread while the object exists. Other users of these libraries are not
// affected.
//
// The stylesheet is the flow author's own, so it may import any local file and read any whose address it spells out. The job is
// foreign: an address that the stylesheet takes from it may only name a file in or below the stylesheet's folder, and so may that
// of its DTD. Its own entities bring no file into its text, because that could be another customer's.
//
// Colleagues may have the right to write in the stylesheet's folder, but none to read the server's passwords. So nobody's
// stylesheet reads them.
class XsltFileAccess
{
public:
    // Any local file may be read at first, for the parsing of the stylesheet.
    XsltFileAccess(const QString &stylesheetPath, const SettingsValues &, ZECore::ILogInterface &);

    ~XsltFileAccess();
    XsltFileAccess(const XsltFileAccess &) = delete;
    XsltFileAccess &operator=(const XsltFileAccess &) = delete;

    // Applies the limits for a job.
    void restrictToJob();

    // Also allows the addresses that the stylesheet spells out. The stylesheet must outlive its use here.
    void allowAddressesIn(const xsltStylesheet &);

    // Notes the address when it is refused.
    bool mayRead(const char *address) { return open(address) != nullptr; }

    // The addresses that were refused or name no file.
    QStringList refusedAddresses() const { return m_refused; }

    // True when an entity could not be read since the last call. The parser goes on without its text.
    bool takeEntityFailure();

    // The log of the job.
    ZECore::ILogInterface &log() const { return m_log; }

    // The object of the calling thread, or null.
    static XsltFileAccess *current();

private:
    static xmlParserInputPtr loadEntity(const char *address, const char *id, xmlParserCtxtPtr parser);
    std::unique_ptr<platform::RegularFile> open(const char *address);
    bool isSpeltOut(const QString &path);
    bool isInClosedFolder(const QString &path) const;
    void noteRefused(const QString &address);

    const QString m_stylesheetFolder;

    // Those with the server's passwords and those of others.
    const QStringList m_closedFolders;

    ZECore::ILogInterface &m_log;

    bool m_isRestricted = false;
    bool m_hasEntityFailed = false;
    const xsltStylesheet *m_stylesheet = nullptr;

    // The files that the stylesheet names. They are collected when the first one is asked for.
    std::optional<QSet<QString>> m_speltOut;

    QStringList m_refused;
};
