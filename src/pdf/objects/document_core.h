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
    GAObject Resolve(GAObjectID id); // null when there is none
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
    std::optional<GAStandardSecurityHandler> security;      // of the file as opened
    std::optional<GAStandardSecurityHandler> savedSecurity; // of the next save
    std::optional<GAFileScanner> scanner;
    GBytes file; // from the header on
    bool isModDateSet = false;

private:
    void ReadXRef();
    void TakeTrailer();
    void ReadSecurity();
    GAObject &PlaceFor(std::uint32_t number);
    GAObject Load(GAObjectID id);
    std::optional<GAObject> LoadPlain(GAObjectID id, std::uint64_t offset); // nothing: another object or none lies there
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
    std::vector<std::unique_ptr<Page>> objects_; // what is loaded or new, by number
    std::vector<std::uint32_t> loading_;         // an object whose loading needs itself is null there
    std::list<OpenObjectStream> objectStreams_;  // the last used one first
    std::optional<GAStreamMeasurer> measurer_;
    std::optional<GADecodeBudget> budget_;
    std::string password_;
    std::uint32_t maxNumber_ = 0;
    bool isCut_ = false; // what is referred to and not there was lost
};
