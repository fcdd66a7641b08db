#pragma once

#include "foundation/text/date_time.h"
#include "foundation/text/messages.h"
#include "pdf/objects/security.h"
#include "pdf/objects/xref.h"

#include <memory>

class GADocCore;

struct GAVersion
{
    int major = 1, minor = 4;
    auto operator<=>(const GAVersion &) const = default;
};

struct GADocSaveParams
{
    GPathName path; // empty: the document's own file
    bool mergeDuplicates = false;

    // An encrypted document stays so, with its passwords, unless something is said here. What needs the owner's password
    // and lacks it: 1000126.
    std::optional<std::string> userPassword, ownerPassword;
    std::optional<GAEncryptionSettings> encryption;
    bool removeEncryption = false;
};

// One PDF file and the changes made to it; copies are handles of the same document. A document, with everything reached
// from it, is used by one thread at a time.
class GADoc
{
public:
    static GADoc InitNew(); // 1.4, an Info dictionary with CreationDate; no file behind it
    explicit GADoc(const GPathName &file, std::string_view password = {}); // 1000127; repairs by itself

    GADict GetTrailer() const;
    GADict GetRoot() const; // none readable: 1000000
    std::optional<GADict> GetInfo() const;
    GADict GetOrCreateInfo();
    GAObject GetObject(std::uint32_t number) const; // unknown or free: null
    std::uint32_t GetMaxObjectNumber() const;
    std::optional<GAXRefEntry> GetXRefEntry(std::uint32_t number) const; // where the file has it; none for a new object
    GAObject AddIndirect(GAObject value) const; // gives the value a number of its own; a value inside another: 1000103
    void DeleteObject(const GAObject &object);  // references to it are null from now on

    GAVersion GetVersion() const; // the higher one of header and catalog
    void SetVersion(GAVersion version);
    void SetModDate(const GDateTime &date); // kept by the next Save, which else stamps now

    bool IsRepaired() const;
    bool Repair(); // looks for the objects in the whole file; false when that has been done
    std::vector<GMessageText> GetRepairNotes() const;
    bool IsLinearized() const;
    int GetEncryptionKind() const;   // 1 none, 8 RC4 with 40 bits, 16 longer RC4, 32 and 64 crypt filters without and with AES
    unsigned GetPermissions() const; // 0x4 change, 0x8 annotate, 0x20 assemble, 0x100 all
    const GPathName &GetPathName() const;

    // The file changes at once and whole, or not at all; a target that cannot be written: 1000112. The document stays as
    // it is in memory, with the saved file as its own.
    void Save(const GADocSaveParams &params);

    bool operator==(const GADoc &) const = default;

private:
    friend class GADocCore;
    explicit GADoc(std::shared_ptr<GADocCore> core) : core_(std::move(core)) {}

    std::shared_ptr<GADocCore> core_;
};
