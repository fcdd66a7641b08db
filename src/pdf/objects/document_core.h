#pragma once

// What all handles of one document share. Only the sources of this folder include it.

#include "pdf/objects/document.h"
#include "pdf/objects/node.h"
#include "pdf/objects/object_stream.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/repair.h"
#include "pdf/objects/security.h"
#include "pdf/objects/xref.h"

#include <list>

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
    static bool IsEncrypted(const GADict &stream, const GAStandardSecurityHandler &security);
    std::uint32_t GetMaxObjectNumber() const { return std::max(maxNumber_, xref_.GetMaxObjectNumber()); }

    bool Repair();
    bool HasReadableRoot();

    GADict trailer;
    GPathName path;
    std::optional<GAVersion> version;

    // The handler of the file as it was opened.
    std::optional<GAStandardSecurityHandler> security;

    // The handler of the next save.
    std::optional<GAStandardSecurityHandler> savedSecurity;

    std::optional<GAFileScanner> scanner;

    // The bytes of the file from its header on.
    GBytes file;

    bool isModDateSet = false;

private:
    void ReadXRef();
    void TakeTrailer();
    void ReadSecurity();
    GAObject &PlaceFor(std::uint32_t number);
    GAObject Load(GAObjectID id);

    // True when the file should hold the object, as opposed to its number being free or unknown.
    bool IsLost(GAObjectID id) const;
    std::optional<GAObject> LoadListed(GAObjectID id);

    // Returns nothing when the object is not at this offset.
    std::optional<GAObject> LoadPlain(GAObjectID id, std::uint64_t offset);

    std::optional<GAObject> LoadPacked(GAObjectID id, const GAXRefEntry &entry);
    const GAObjectStream &GetObjectStream(std::uint32_t number);
    GAObject GiveIdentity(GAObject value, GAObjectID id);
    void DecryptStrings(const GAObject &object, GAObjectID id) const;

    using Page = std::array<GAObject, 256>;
    struct OpenObjectStream
    {
        std::uint32_t number;
        GAObjectStream stream;
    };

    GADocLink link_{new GADocCell{this}};
    GAXRef xref_;

    // The cross-reference that a repair has replaced.
    GAXRef declaredXRef_;

    // The loaded and the new objects, by number.
    std::vector<std::unique_ptr<Page>> objects_;

    // The objects being loaded. One that needs itself for loading sees null.
    std::vector<std::uint32_t> loading_;

    // The cache of decoded object streams, most recently used first.
    std::list<OpenObjectStream> objectStreams_;

    std::optional<GAStreamMeasurer> measurer_;
    std::optional<GADecodeBudget> budget_;
    std::string password_;
    std::uint32_t maxNumber_ = 0;

    // The file is truncated, so an object that is referred to and missing was lost.
    bool isCut_ = false;
};
