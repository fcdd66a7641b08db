#pragma once

#include "foundation/files/file_type.h"
#include "foundation/streams/output_file.h"
#include "foundation/text/date_time.h"
#include "foundation/text/messages.h"
#include "pdf/objects/security.h"
#include "pdf/objects/undo.h"
#include "pdf/objects/xref.h"

#include <memory>

class GADocCore;

// The entries that a page takes from the nodes above it when it lacks them.
inline constexpr GNameAtom inheritablePageKeys[] = {kNameResources, kNameMediaBox, kNameCropBox, kNameRotate};

struct GAVersion
{
    int major = 1;
    int minor = 4;

    std::string ToText() const { return std::to_string(major) + "." + std::to_string(minor); }
    auto operator<=>(const GAVersion &) const = default;
};

// The two byte strings of a trailer's ID. A missing one is empty.
struct GAFileID
{
    // Names the document through all its changes.
    std::string permanent;
    // Names one saved state of it.
    std::string current;
};

enum class GAEncryptionKind { None = 1, ShortRC4 = 8, LongRC4 = 16, CryptFilters = 32, AES = 64 };

// The bits of GADoc::GetPermissions.
namespace GAPermission {
enum : unsigned {
    Print = 0x1,
    PrintHighResolution = 0x2,
    Change = 0x4,
    Annotate = 0x8,
    FillInForms = 0x10,
    Assemble = 0x20,
    Accessibility = 0x40,
    Copy = 0x80,
    Owner = 0x100,
};
} // namespace GAPermission

// Changes of the encryption that wait on a document for its next save.
struct GAPendingEncryption
{
    std::optional<std::string> userPassword;
    std::optional<std::string> ownerPassword;
    std::optional<GAEncryptionSettings> encryption;
    bool removeEncryption = false;
};

struct GADocSaveParams
{
    // The target. An empty path means the document's own file.
    GPathName path;

    // With Keep, a full save fails when there is a file at the path, even one that appeared meanwhile.
    GExisting existing = GExisting::Replace;

    bool mergeDuplicates = false;

    // Appends the changes to the bytes of the document's file. A new or repaired document is written in full instead.
    bool incremental = false;

    // Lays a full save out for reading a page at a time.
    bool linearized = false;

    // An encrypted document stays so, with its passwords, unless something is said here. A change without the owner's
    // password throws OwnerPasswordNeeded.
    std::optional<std::string> userPassword;
    std::optional<std::string> ownerPassword;
    std::optional<GAEncryptionSettings> encryption;
    bool removeEncryption = false;

    // A dictionary of the document that ReserveSignature has prepared, and the function that makes its Contents from the
    // signed bytes. The file is signed before it takes its place.
    GAObject signature;
    std::function<std::string(GInStream &ranges)> sign;

    // True when an incremental save is asked for and nothing about the encryption changes.
    bool IsIncremental() const;
};

// One PDF file and the changes made to it; copies are handles of the same document. A document, with everything reached
// from it, is used by one thread at a time.
class GADoc
{
public:
    // Creates a document of version 1.4 whose Info dictionary holds a CreationDate. It has no file yet.
    static GADoc InitNew();

    // Opens a file and repairs it where needed. Throws CannotOpenDocument when there is none.
    explicit GADoc(const GPathName &file, std::string_view password = {});

    GADict GetTrailer() const;

    // Throws WrongObjectType when the catalog is unreadable.
    GADict GetRoot() const;

    std::optional<GADict> GetInfo() const;
    GADict GetOrCreateInfo();

    // Returns null for an unknown or free number.
    GAObject GetObject(std::uint32_t number) const;

    std::uint32_t GetMaxObjectNumber() const;

    // Tells where the opened file holds the object. A new object has no entry.
    std::optional<GAXRefEntry> GetXRefEntry(std::uint32_t number) const;

    // Gives the value an object number. Throws AlreadyContained for a value that lies inside another.
    GAObject AddIndirect(GAObject value) const;

    // Deletes an indirect object. References to it are null from now on.
    void DeleteObject(const GAObject &object);

    // Returns the higher one of the header's and the catalog's version.
    GAVersion GetVersion() const;

    void SetVersion(GAVersion version);

    // Sets the date that the next Save keeps instead of stamping the present moment.
    void SetModDate(const GDateTime &date);

    // Gives nothing when the Info dictionary holds no readable date.
    std::optional<GDateTime> GetCreationDate() const;
    void SetCreationDate(const GDateTime &date);

    GAFileID GetFileID() const;
    void SetFileID(const GAFileID &id);

    // True when an object has changed since the document was opened or saved, other than inside a GAEditScope.
    bool IsModified() const;
    void SetModified(bool modified);

    bool IsRepaired() const;

    // True when the file was repaired, and its end or some objects are missing.
    bool HasLostObjects() const;

    // Scans the whole file for objects. Returns false when that was done before.
    bool Repair();

    std::vector<GMessageText> GetRepairNotes() const;
    bool IsLinearized() const;

    // Tells how the document's file is encrypted.
    GAEncryptionKind GetEncryptionKind() const;

    // Returns "Standard", or nothing for a document that is not encrypted. No other handler can be opened.
    std::string_view GetSecurityHandlerName() const;

    // The next save takes these where its parameters say nothing, but a removal of the encryption in any case. A save that
    // succeeds forgets them.
    const GAPendingEncryption &GetPendingEncryption() const;
    void SetPendingEncryption(GAPendingEncryption pending) const;

    // Returns the GAPermission bits that are granted.
    unsigned GetPermissions() const;

    const GPathName &GetPathName() const;

    // Sets the path to which a save without a target goes. No file is moved.
    void SetPathName(const GPathName &path);

    // Both go by the extension of that path.
    GFileType GetFileType() const;
    void SetFileType(const GFileType &type);

    // Returns how many entries of the document's containers refer to an object that was made since it was opened, and -1 for any
    // other object. It walks all loaded objects.
    int GetUseCount(const GAObject &object) const;

    // Returns the bytes of the document's file as it was opened or last saved. Throws CannotOpenDocument when somebody else has
    // changed the saved file. A document without a file has no bytes.
    GBytes GetFileData() const;

    // Returns the offset behind the "%%EOF" line of each revision of that file, the oldest first. A repaired file has none.
    std::vector<std::uint64_t> GetRevisionEnds() const;

    // Returns where an object lies in that file, or in an earlier revision of it; a compressed one lies where its object stream
    // does. A direct object gives 0, and one that the file lacks throws NoOffsetForNewObject.
    std::uint64_t GetByteOffset(const GAObject &object, std::optional<std::size_t> revision = {}) const;

    GAUndoList &GetUndoList() const;

    // The receivers of Closing and Closed must not use the document.
    GADocSignal &GetEvents() const;

    // The file changes at once and whole, or not at all; an unwritable target throws TargetNotWritable. The document stays as
    // it is in memory, with the saved file as its own.
    void Save(const GADocSaveParams &params);

    bool operator==(const GADoc &) const = default;

private:
    friend class GADocCore;
    explicit GADoc(std::shared_ptr<GADocCore> core) : core_(std::move(core)) {}

    std::shared_ptr<GADocCore> core_;
};

// The changes made during its life leave the document as modified or unmodified as it was. Scopes may nest.
class GAEditScope
{
public:
    explicit GAEditScope(GADoc document) : document_(std::move(document)), wasModified_(document_.IsModified()) {}
    ~GAEditScope() { document_.SetModified(wasModified_); }
    GAEditScope(const GAEditScope &) = delete;
    GAEditScope &operator=(const GAEditScope &) = delete;

private:
    GADoc document_;
    const bool wasModified_;
};

// For changes that only concern how a document is shown: they neither go into its undo list nor make it count as modified.
class GAViewChange
{
public:
    explicit GAViewChange(const GADoc &document) : scope_(document), suspender_(document.GetUndoList()) {}

private:
    const GAEditScope scope_;
    const GAUndoSuspender suspender_;
};
