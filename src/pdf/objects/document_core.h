#pragma once

// What all handles of one document share. Only the sources of this folder include it.

#include "pdf/objects/decode_budget.h"
#include "pdf/objects/document.h"
#include "pdf/objects/node.h"
#include "pdf/objects/object_stream.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/repair.h"
#include "pdf/objects/security.h"
#include "pdf/objects/xref.h"

#include <exception>
#include <list>

// Tells one state of a file from another.
struct GFileStamp
{
    std::uint64_t inode = 0;
    std::uint64_t size = 0;
    std::int64_t modifiedNanoseconds = 0;

    // A missing file gives zeros.
    static GFileStamp Of(const GPathName &file);
    bool operator==(const GFileStamp &) const = default;
};

// What a save has made. The objects in memory keep their numbers, which need not be those of the file.
struct GASavedFile
{
    // The identities in the file, by number in the document. Number 0 stands for an object that the file lacks.
    std::vector<GAObjectID> ids;
    GFileStamp stamp;

    // Both are read when they are first needed.
    std::optional<GBytes> bytes;
    std::optional<GAXRef> xref;
};

// The version in a file's header, and where its text stands in the file.
struct GAHeaderVersion
{
    GAVersion version;
    std::size_t offset = 0;
    std::size_t length = 0;
};

std::optional<GAHeaderVersion> ReadHeaderVersion(std::string_view file);
GAFileID ReadFileID(const GADict &trailer);

class GADocCore : public std::enable_shared_from_this<GADocCore>
{
public:
    GADocCore();
    GADocCore(const GPathName &file, std::string_view password);
    ~GADocCore();

    GADoc GetHandle() { return GADoc(shared_from_this()); }
    const GAXRef &GetXRef() const { return xref_; }

    // Returns null for a free or unknown number. Throws ParserError for an object that is in use and unreadable.
    GAObject Resolve(GAObjectID id);

    GAObject GetObject(std::uint32_t number);
    GAObject Add(GAObject value);
    void Delete(std::uint32_t number);
    GBytes ReadStreamData(const GAStreamNode &stream);

    // Identifies the catalog's metadata. The number is 0 when it has none.
    GAObjectID GetMetadataID() const;

    // Only the catalog's metadata can be readable in an encrypted file, those of pages and images cannot.
    static bool IsEncrypted(const GADict &stream, bool isCatalogMetadata, const GAStandardSecurityHandler &security);

    std::uint32_t GetMaxObjectNumber() const { return std::max(maxNumber_, xref_.GetMaxObjectNumber()); }

    // Returns null for an object that is not in memory.
    GAObject FindLoaded(std::uint32_t number) const;
    std::vector<GAObject> GetLoadedObjects() const;

    // The current file is the one that was last saved, or else the one that was opened. Its bytes include what stands before
    // the header.
    const GBytes &GetCurrentFile();
    const GAXRef &GetCurrentXRef();
    std::uint64_t GetHeaderOffset();
    const GFileStamp &GetCurrentStamp() const { return saved_ ? saved_->stamp : openedStamp_; }
    GAObjectID GetIDInFile(std::uint32_t number) const;
    std::vector<GAObjectID> GetIDsInFile() const;

    // True when an update can be appended to the current file.
    bool HasSoundFile() const;
    void SetSavedFile(const GPathName &target, GASavedFile saved);

    bool Repair();
    bool HasReadableRoot();

    GADict trailer;
    GPathName path;
    std::optional<GAVersion> version;

    // The handler of the file as it was opened.
    std::optional<GAStandardSecurityHandler> security;

    // The handler of the next save.
    std::optional<GAStandardSecurityHandler> savedSecurity;

    GAPendingEncryption pendingEncryption;

    std::optional<GAFileScanner> scanner;

    // The bytes of the file from its header on.
    GBytes file;

    bool isModDateSet = false;
    bool isModified = false;
    GADocSignal events;
    GAUndoList undo{events};

    // The numbers of the deleted objects.
    std::set<std::uint32_t> deleted;

private:
    void ReadXRef();
    void TakeTrailer();
    void ReadSecurity();
    GAObject &PlaceFor(std::uint32_t number);
    GAObject Load(GAObjectID id);

    // Scans the file for objects that the cross-reference does not mention. A scan that fails is not repeated.
    void FillGaps();

    // Generations only grow. So a reference that states a later one than the object has is mistaken, and other readers follow it.
    GAObjectID CorrectGeneration(GAObjectID id) const;

    // True when the cross-reference gives the object another generation than the file has where the object lies.
    bool HasWrongGeneration(GAObjectID id) const;

    // True when the file should hold the object, as opposed to its number being free or unknown.
    bool IsLost(GAObjectID id) const;
    std::optional<GAObject> LoadListed(GAObjectID id);

    // Returns nothing when the object is not at this offset.
    std::optional<GAObject> LoadPlain(GAObjectID id, std::uint64_t offset);

    std::optional<GAObject> LoadPacked(GAObjectID id, const GAXRefEntry &entry);
    GAObjectStream &GetObjectStream(std::uint32_t number);
    GAObject GiveIdentity(GAObject value, GAObjectID id);
    void DecryptStrings(const GAObject &object, GAObjectID id) const;

    using Page = std::array<GAObject, 256>;
    struct OpenObjectStream
    {
        std::uint32_t number;
        GAObjectStream stream;
    };

    GADocLink link_{new GADocCell{this}};

    // Where each object lies, as the file says itself, or after a repair as a scan has found it.
    GAXRef xref_;

    // Why the gaps of that table could not be filled.
    std::exception_ptr faultOfGaps_;

    // The loaded and the new objects, by number.
    std::vector<std::unique_ptr<Page>> objects_;

    // The objects being loaded. One that needs itself for loading sees null.
    std::vector<std::uint32_t> loading_;

    // The cache of decoded object streams, most recently used first.
    std::list<OpenObjectStream> objectStreams_;

    std::optional<GAStreamMeasurer> measurer_;
    std::optional<GADecodeBudget> budget_;
    std::optional<GAParseBudget> parseBudget_;
    GBytes opened_;
    GFileStamp openedStamp_;
    std::optional<GASavedFile> saved_;
    std::string password_;
    std::uint32_t maxNumber_ = 0;
};
