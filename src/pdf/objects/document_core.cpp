/*
 * Loads the objects of a file when they are first asked for and keeps them by number, in one table
 * with those added later. Opening reads the cross-reference, the trailer and the security handler
 * in that order, and turns to Repair, which works only once, when the table or the catalog cannot
 * be read. A lookup goes from Resolve through Load to the plain or the packed reader, and
 * GiveIdentity ties the result to the document before it is cached. Stream data stay in the file
 * until ReadStreamData measures, cuts out and decrypts them.
 */
#include "pdf/objects/document_core.h"

#include "pdf/objects/filter.h"
#include "pdf/objects/syntax.h"

#include <algorithm>
#include <limits>

GADocCore::GADocCore()
{
    GANode::Of<GADictNode>(trailer).JoinDocument(link_);
}

GADocCore::GADocCore(const GPathName &path, std::string_view password) : path(path), password_(password)
{
    if (!path.IsFile())
        throw GAExLowLevel(GError::CannotOpenDocument);
    // Taken before the bytes are read. If the file changes in between, a later comparison of
    // stamps shows a difference instead of hiding it.
    openedStamp_ = GFileStamp::Of(path);
    opened_ = GBytes::OfFile(path);
    // Offsets in the cross-reference count from the header, so everything below works on this part
    // and not on opened_.
    file = opened_.Part(FindHeader(opened_.View()));
    // The measurer and the budgets must exist before ReadXRef, because reading the Encrypt
    // dictionary can already load objects.
    measurer_.emplace(file.View());
    budget_.emplace(file.Size());
    parseBudget_.emplace(file.Size());
    ReadXRef();
    if (!HasReadableRoot())
        Repair();
}

GADocCore::~GADocCore()
{
    // Listeners to the first two events still reach the document through link_. Handles that
    // outlive it find a null core from then on.
    events.Send(GADocEvent::Closing, 0);
    events.Send(GADocEvent::FileWillChange, 0);
    link_.GetCell()->core = nullptr;
    events.Send(GADocEvent::Closed, 0);
    // Copies in other documents may hold the file's bytes for long. They are read again when they are needed.
    file.LeaveMemory();
}

// ---- Cross-reference and trailer

void GADocCore::ReadXRef()
{
    try {
        xref_ = GAXRef::Read(file, file.Size());
        TakeTrailer();
    } catch (const GException &) {
        Repair();
        return;
    }
    // Stands outside the try block, so that an exception about the password or the Encrypt
    // dictionary reaches the caller and is not taken for a damaged table.
    ReadSecurity();
}

void GADocCore::TakeTrailer()
{
    trailer = xref_.GetTrailer();
    // These entries describe one cross-reference section and its encoding, not the document.
    for (const GNameAtom key :
         {kNameSize, kNamePrev, kNameXRefStm, kNameType, kNameW, kNameIndex, kNameFilter, kNameDecodeParms, kNameLength})
        trailer.Remove(key);
    GANode::Of<GADictNode>(trailer).JoinDocument(link_);
}

void GADocCore::ReadSecurity()
{
    // Nothing may decrypt the Encrypt dictionary while it is read.
    security.reset();
    if (!trailer.HasKey(kNameEncrypt))
        return;
    // With no handler set, LoadPlain leaves the strings of this dictionary as they are. If it is
    // an indirect object, it is cached in that form, so later lookups get it undecrypted too.
    const GAObject encrypt = trailer.Get(kNameEncrypt);
    if (!encrypt.IsDict())
        throw GAExLowLevel(GError::BadEncryptDictionary);
    security.emplace(GADict(encrypt), ReadFileID(trailer).permanent, password_);
    savedSecurity = security;
}

bool GADocCore::HasReadableRoot()
{
    try {
        // Get follows the reference and so loads the catalog, which may itself cause a repair.
        return trailer.Get(kNameRoot).IsDict();
    } catch (const GException &) {
        return false;
    }
}

bool GADocCore::Repair()
{
    // The scanner stays set after the first repair. False tells Load that another attempt would
    // find nothing new.
    if (scanner || file.Size() == 0)
        return false;
    // The second argument is the number of bytes before the header. With a file of 5000 bytes and
    // the header at 100, it is 5000 - 4900 = 100.
    scanner.emplace(file, opened_.Size() - file.Size());
    // Objects that were missing before may have been found by the scan.
    for (const auto &page : objects_)
        if (page)
            for (GAObject &place : *page)
                if (GANode::IsMissing(place))
                    place = {};
    // Objects already in memory keep their places; only the table behind them is replaced.
    GAXRef declared = std::exchange(xref_, scanner->BuildXRef(security ? &*security : nullptr));
    // The table is empty when reading it failed, so the scanner looks for a declared one to
    // compare with.
    if (declared.GetMaxObjectNumber() == 0)
        declared = scanner->ReadDeclaredXRef();
    xref_.CompareWith(declared);
    // If the catalog can be reached through the new table, the present trailer and handler remain
    // in use.
    if (HasReadableRoot())
        return true;
    TakeTrailer();
    ReadSecurity();
    if (security) {
        // The first table was built without this handler, or with the one before it, so the scan's
        // results are put together again.
        xref_ = scanner->BuildXRef(&*security);
        xref_.CompareWith(declared);
    }
    return true;
}

// ---- Objects

GAObject &GADocCore::PlaceFor(std::uint32_t number)
{
    // Each page holds 256 places: number 1000 lies on page 3 at place 232. Pages are allocated
    // singly and do not move when objects_ grows, so Resolve can keep a reference to a place while
    // Load fills others.
    const std::size_t page = number / std::tuple_size_v<Page>;
    if (page >= objects_.size())
        objects_.resize(page + 1);
    if (!objects_[page])
        objects_[page] = std::make_unique<Page>();
    return (*objects_[page])[number % std::tuple_size_v<Page>];
}

GAObject GADocCore::GetObject(std::uint32_t number)
{
    if (number == 0 || number > GetMaxObjectNumber())
        return {};
    // Asks with the generation of the loaded object, which the table need not list.
    if (const GANode *node = GANode::Of(PlaceFor(number)))
        return Resolve(node->id);
    return Resolve({number, xref_.GetGeneration(number)});
}

GAObject GADocCore::Resolve(GAObjectID id)
{
    const bool isKnown = id.number <= GetMaxObjectNumber() || xref_.LacksEntry(id.number) || IsLost(id);
    if (id.number == 0 || !isKnown || id.number > GLimits::Get().objectNumber)
        return {};
    GAObject &place = PlaceFor(id.number);
    // An object with generation 2 answers references to 2 or later, but not to 0 or 1. A place may
    // also hold an object with another number, when its own object is only a reference; the
    // generations then have nothing to do with each other.
    if (const GANode *node = GANode::Of(place))
        return node->id.generation <= id.generation || node->id.number != id.number ? place : GAObject();
    if (GANode::IsMissing(place) || std::ranges::find(loading_, id.number) != loading_.end())
        return {};
    // Limits the depth of objects that need each other for loading, because each level uses the
    // call stack.
    if (loading_.size() > static_cast<std::size_t>(GLimits::Get().nesting))
        throw GASimpleException(GError::ParserError);
    id = CorrectGeneration(id);
    loading_.push_back(id.number);
    GAObject object;
    try {
        object = Load(id);
    } catch (...) {
        // Without this, the number would count as being loaded for good, and later lookups would
        // give null. The place stays empty, so the next lookup tries again.
        loading_.pop_back();
        throw;
    }
    loading_.pop_back();
    // A reference with an old generation says nothing about the object that has the number now.
    if (!object.IsNull())
        place = object;
    else if (id.generation == xref_.GetGeneration(id.number))
        place = GANode::Missing();
    return object;
}

GAObjectID GADocCore::CorrectGeneration(GAObjectID id) const
{
    // If the table lists generation 0 and a reference asks for 3, the object with 0 is used. When
    // the header in the file does say 3, the reference is kept, and Load repairs the table
    // instead.
    const GAObjectID listed{id.number, xref_.GetGeneration(id.number)};
    return id.generation > listed.generation && xref_.Find(listed) && !HasWrongGeneration(id) ? listed : id;
}

GAObject GADocCore::Load(GAObjectID id)
{
    if (xref_.LacksEntry(id.number))
        FillGaps();
    // No value means that the object was not found where it should be. A null object inside the
    // optional is a valid result and causes no repair.
    std::optional<GAObject> found = LoadListed(id);
    if (!found && (IsLost(id) || HasWrongGeneration(id)) && Repair())
        found = LoadListed(id);
    if (!found && IsLost(id))
        throw GASimpleException(GError::ParserError);
    if (!found)
        return {};
    GAObject object = GiveIdentity(std::move(*found), id);
    // Looked up only now, because a repair during loading may have replaced the table. The
    // comparison of identities leaves out an object reached through a reference, which has a flag
    // of its own.
    const GAXRefEntry *entry = xref_.Find(id);
    if (GANode *node = GANode::Of(object); node && node->id == id && entry)
        node->packed = entry->kind == GAXRefEntry::Compressed;
    return object;
}

void GADocCore::FillGaps()
{
    if (faultOfGaps_)
        std::rethrow_exception(faultOfGaps_);
    try {
        // Uses a scanner of its own. Setting the member would make Repair return false and change
        // the answers of IsLost.
        xref_.FillGaps(GAFileScanner(file, opened_.Size() - file.Size()).BuildXRef(security ? &*security : nullptr));
    } catch (const GException &) {
        faultOfGaps_ = std::current_exception();
        throw;
    }
}

bool GADocCore::HasWrongGeneration(GAObjectID id) const
{
    const GAXRefEntry *entry = xref_.Find({id.number, xref_.GetGeneration(id.number)});
    return entry && entry->kind == GAXRefEntry::InUse && entry->generation != id.generation &&
           GAParser(file.View(), entry->offset).TakeHeader() == id;
}

bool GADocCore::IsLost(GAObjectID id) const
{
    // Once a scan reports lost objects, this holds for every number, so an unknown one then throws
    // in Load instead of giving null.
    return xref_.Find(id) || xref_.IsLost(id) || (scanner && (scanner->HasLostObjects() || scanner->IsUnreadable(id)));
}

std::optional<GAObject> GADocCore::LoadListed(GAObjectID id)
{
    const GAXRefEntry *listed = xref_.Find(id);
    if (!listed)
        return std::nullopt;
    // Copies the entry, because loading may repair the file and replace the table.
    const GAXRefEntry entry = *listed;
    return entry.kind == GAXRefEntry::Compressed ? LoadPacked(id, entry) : LoadPlain(id, entry.offset);
}

// The keyword in front of a stream's data may be damaged. The dictionary alone would then be taken for the whole object.
static bool isFollowedByData(GAParser parser)
{
    // The parser is a copy, so these attempts do not move the caller's. A following header or
    // table means that only "endobj" was left out, which is tolerated.
    return !parser.TakeKeyword("endobj") && !parser.TakeHeader() && !parser.TakeKeyword("xref") && !parser.TakeKeyword("trailer");
}

std::optional<GAObject> GADocCore::LoadPlain(GAObjectID id, std::uint64_t offset)
{
    try {
        GAParser parser(file.View(), offset);
        const std::optional<GAObjectID> header = parser.TakeHeader();
        // Only the number has to match; another generation in the header is accepted here.
        if (!header || header->number != id.number)
            return std::nullopt;
        // "5 0 obj endobj" is an object that is null, not one that is missing.
        if (parser.TakeKeyword("endobj"))
            return GAObject();
        GAObject object = parseBudget_->Parse(parser);
        if (object.IsDict() && parser.TakeStreamStart()) {
            auto *stream = new GAStreamNode(GADict(object));
            // Only the position is kept. ReadStreamData finds the end when the data are needed.
            stream->start = parser.GetPosition();
            object = GANode::Handle(stream);
        } else if (object.IsDict() && GADict(object).HasKey(kNameLength) && isFollowedByData(parser)) {
            return std::nullopt;
        }
        // Packed objects need no such step, because their container is decrypted as a whole.
        if (security)
            DecryptStrings(object, id);
        return object;
    } catch (const GASimpleException &) {
        return std::nullopt;
    }
}

std::optional<GAObject> GADocCore::LoadPacked(GAObjectID id, const GAXRefEntry &entry)
{
    try {
        // For a packed object, the entry's offset holds the number of the object stream, and its
        // index the position inside.
        return GetObjectStream(static_cast<std::uint32_t>(entry.offset)).Parse(id.number, entry.index);
    } catch (const GException &) {
        return std::nullopt;
    }
}

GAObjectStream &GADocCore::GetObjectStream(std::uint32_t number)
{
    const auto open = std::ranges::find(objectStreams_, number, &OpenObjectStream::number);
    if (open != objectStreams_.end()) {
        // Splicing moves the list node itself, so references to the stream stay valid.
        objectStreams_.splice(objectStreams_.begin(), objectStreams_, open);
        return objectStreams_.front().stream;
    }
    // The container is an ordinary object, so this goes back through Resolve. An object stream has
    // generation 0.
    const GAStream container(Resolve({number, 0}));
    objectStreams_.push_front({number, GAObjectStream(container.GetDict(), budget_->ReadAll(*container.GetDecodedStream()))});
    constexpr std::size_t cacheSize = 64u << 20;
    std::size_t size = 0;
    for (auto kept = objectStreams_.begin(); kept != objectStreams_.end();) {
        size += kept->stream.GetSize();
        // The front entry is kept whatever its size, because it is about to be returned. Sizes of
        // erased entries stay in the sum: with 40, 20, 10 and 1 MiB, the third brings it to 70,
        // and both it and the fourth go.
        if (size > cacheSize && kept != objectStreams_.begin())
            kept = objectStreams_.erase(kept);
        else
            ++kept;
    }
    return objectStreams_.front().stream;
}

GAObject GADocCore::GiveIdentity(GAObject value, GAObjectID id)
{
    // An object that is only a reference stands for the object that it refers to.
    if (GANode::IsReference(value))
        return Resolve(GANode::IDOf(value));
    if (value.IsNull())
        return {};
    GANode *node = GANode::Of(value);
    if (!node) {
        // A plain scalar has no node that could carry a link and an identity, so it gets one.
        node = new GAScalarNode(value);
        value = GANode::Handle(node);
    }
    if (node->type == GAType::Array || node->type == GAType::Dict)
        static_cast<GAContainerNode *>(node)->JoinDocument(link_);
    else if (node->type == GAType::Stream)
        GANode::Of<GADictNode>(static_cast<GAStreamNode *>(node)->dict).JoinDocument(link_);
    node->link = link_;
    node->id = id;
    return value;
}

GAObject GADocCore::Add(GAObject value)
{
    if (const GANode *node = GANode::Of(value); node && (node->IsIndirect() || node->parent))
        throw GAExLowLevel(GError::AlreadyContained);
    // Numbers of deleted objects are not used again, since the maximum does not sink. If it is 40,
    // the next two objects get 41 and 42.
    const std::uint32_t number = GetMaxObjectNumber() + 1;
    if (number > GLimits::Get().objectNumber)
        throw GAExLowLevel(GError::ObjectLayerFailed);
    // The new object gets a string of its own, because other containers may hold this one as a direct value.
    if (value.GetType() == GAType::String)
        value = GAString(GAString(value).GetBytes(), GAString(value).IsHex());
    value = GiveIdentity(std::move(value), {number, 0});
    PlaceFor(number) = value;
    maxNumber_ = number;
    return value;
}

void GADocCore::Delete(std::uint32_t number)
{
    GAObject &place = PlaceFor(number);
    // The marker keeps Resolve from loading the object from the file again.
    const GAObject object = std::exchange(place, GANode::Missing());
    deleted.insert(number);
    isModified = true;
    if (!object.IsIndirect())
        return;
    // Handles to the object still work, but from now on it counts as a direct value.
    const GAObjectID id = std::exchange(GANode::Of(object)->id, {});
    if (!undo.IsRecording())
        return;
    // The captured handle keeps the node alive for as long as the undo step exists.
    const auto restore = [this, object, id] {
        GANode::Of(object)->id = id;
        PlaceFor(id.number) = object;
        deleted.erase(id.number);
        isModified = true;
    };
    undo.Add({restore, [this, number] { Delete(number); }});
}

GAObject GADocCore::FindLoaded(std::uint32_t number) const
{
    const std::size_t page = number / std::tuple_size_v<Page>;
    if (page >= objects_.size() || !objects_[page])
        return {};
    const GAObject &place = (*objects_[page])[number % std::tuple_size_v<Page>];
    // A place that holds an object with another number gives null, so GetLoadedObjects lists that
    // object once, under its own number.
    return place.IsIndirect() && place.GetObjectNumber() == number ? place : GAObject();
}

std::vector<GAObject> GADocCore::GetLoadedObjects() const
{
    std::vector<GAObject> loaded;
    for (std::uint32_t number = 1; number <= GetMaxObjectNumber(); ++number)
        if (GAObject object = FindLoaded(number); !object.IsNull())
            loaded.push_back(std::move(object));
    return loaded;
}

// ---- Encrypted files

void GADocCore::DecryptStrings(const GAObject &object, GAObjectID id) const
{
    // Decrypts in place, so it may run only once for an object; LoadPlain calls it before the
    // object is cached. Nested strings use the identity of the outermost object. Signature values
    // are left out because they are stored unencrypted.
    if (object.GetType() == GAType::String)
        security->DecryptString(GANode::Of<GAStringNode>(object).bytes, id);
    else if (object.IsArray())
        for (const GAObject &element : GANode::Of<GAArrayNode>(object).elements)
            DecryptStrings(element, id);
    else if (object.IsDict() || object.GetType() == GAType::Stream)
        for (const auto &entry : GANode::Of<GADictNode>(GADict(object)).entries)
            if (!IsSignatureValue(GADict(object), entry.key))
                DecryptStrings(entry.value, id);
}

// A stream that names its own cipher, "Identity" in practice, is left alone by the document's.
static bool hasOwnCipher(const GADict &dict)
{
    const GAObject filter = dict.Get(kNameFilter);
    // Filters are undone in the order of the array, so a cipher, which was applied last, stands
    // first.
    return (filter.IsArray() ? GAArray(filter).Get(0) : filter) == kNameCrypt;
}

GAObjectID GADocCore::GetMetadataID() const
{
    const GAObject root = trailer.Get(kNameRoot);
    // Takes the reference and not the stream, so that identities can be compared without loading
    // the metadata.
    return root.IsDict() ? GADict(root).GetReference(kNameMetadata).value_or(GAObjectID()) : GAObjectID();
}

bool GADocCore::IsEncrypted(const GADict &stream, bool isCatalogMetadata, const GAStandardSecurityHandler &security)
{
    // Cross-reference streams are readable because they are needed before the handler can be set
    // up.
    return !(stream.Get(kNameType) == kNameXRef) && !(isCatalogMetadata && !security.EncryptsMetadata()) && !hasOwnCipher(stream);
}

static std::optional<std::int64_t> findStatedLength(const GADict &stream)
{
    try {
        return stream.FindInteger(kNameLength);
    } catch (const GASimpleException &) { // the data then end at "endstream"
        return std::nullopt;
    }
}

// Data that are encrypted with AES consist of whole blocks. That tells whether a line end behind them belongs to them.
static std::uint64_t findEndOfBlocks(std::string_view file, std::uint64_t start, std::uint64_t end)
{
    constexpr std::uint64_t blockSize = 16;
    constexpr std::uint64_t longestLineEnd = 2;
    // The last block boundary up to two bytes behind the end. With start 100 and end 147 it is
    // 148, and a line end at 147 is counted back in. With end 149 it is also 148, and a line end
    // there is cut off. With end 155 the gap is 7 bytes, so the end stays.
    const std::uint64_t last = end + longestLineEnd - (end + longestLineEnd - start) % blockSize;
    const std::string_view between = file.substr(std::min(last, end), std::max(last, end) - std::min(last, end));
    const bool isLineEnd = between.size() <= longestLineEnd && between.find_first_not_of("\r\n") == between.npos;
    return isLineEnd ? last : end;
}

GBytes GADocCore::ReadStreamData(const GAStreamNode &stream)
{
    const std::uint64_t end = measurer_->FindEnd(stream.start, findStatedLength(stream.dict));
    // The end of the stream is missing, so the file was truncated there.
    if (end == file.Size())
        throw GSimpleException(GError::UnexpectedEnd);
    GBytes data = file.Part(stream.start, end - stream.start);
    if (!security || data.Size() == 0)
        return data;
    // ReadFilters throws for every cipher but "Identity". Otherwise encrypted data would be taken for plain ones.
    if (hasOwnCipher(stream.dict))
        ReadFilters(stream.dict);
    const bool mayBeMetadata = !security->EncryptsMetadata() && !(stream.dict.Get(kNameType) == kNameObjStm);
    // Some programs leave the metadata of pages and images readable too.
    if (mayBeMetadata && data.View().starts_with("<?xpacket"))
        return data;
    if (!IsEncrypted(stream.dict, mayBeMetadata && stream.id == GetMetadataID(), *security))
        return data;
    if (security->EncryptsStreamsWithAES())
        data = file.Part(stream.start, findEndOfBlocks(file.View(), stream.start, end) - stream.start);
    // Decryption depends on the stream's identity, so GiveIdentity must have set it before.
    const GSource plain = security->NewDecryptStream(NewMemoryInStream(std::move(data)), stream.id);
    return GBytes(plain->ReadAll(std::numeric_limits<std::uint64_t>::max()));
}
