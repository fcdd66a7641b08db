/*
 * Implements the document handle, whose copies share one GADocCore, so even const methods can
 * change what the other handles see. Many calls just forward to the core; versions, file IDs,
 * reference counts and file offsets are worked out here. Two views of the file must be kept apart:
 * the core's file and GetXRef serve the header version and GetXRefEntry, whereas GetCurrentFile
 * and GetCurrentXRef follow the last save. Offsets in the latter table count from the header, so
 * they are shifted before they are returned.
 */
#include "pdf/objects/document.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/document_core.h"

#include <charconv>

GADoc::GADoc(const GPathName &file, std::string_view password)
{
    const GExceptionContext context(file.GetNativeString());
    core_ = std::make_shared<GADocCore>(file, password);
}

GADoc GADoc::InitNew()
{
    GADoc document(std::make_shared<GADocCore>());
    document.SetCreationDate(GDateTime());
    return document;
}

GADict GADoc::GetTrailer() const
{
    return core_->trailer;
}

GADict GADoc::GetRoot() const
{
    return core_->trailer.GetDict(kNameRoot);
}

std::optional<GADict> GADoc::GetInfo() const
{
    try {
        return core_->trailer.FindDict(kNameInfo);
    } catch (const GASimpleException &) { // no page depends on it
        return std::nullopt;
    }
}

// An Info entry for which FindDict throws GASimpleException counts as missing here, so a new
// indirect dictionary takes its place in the trailer.
GADict GADoc::GetOrCreateInfo()
{
    if (const auto info = GetInfo())
        return *info;
    const GADict info(AddIndirect(GADict()));
    core_->trailer.Put(kNameInfo, info);
    return info;
}

GAObject GADoc::GetObject(std::uint32_t number) const
{
    return core_->GetObject(number);
}

std::uint32_t GADoc::GetMaxObjectNumber() const
{
    return core_->GetMaxObjectNumber();
}

std::optional<GAXRefEntry> GADoc::GetXRefEntry(std::uint32_t number) const
{
    const GAXRef &xref = core_->GetXRef();
    // Find needs the generation as well as the number, so the table is asked for it first.
    const GAXRefEntry *entry = xref.Find({number, xref.GetGeneration(number)});
    return entry ? std::optional(*entry) : std::nullopt;
}

GAObject GADoc::AddIndirect(GAObject value) const
{
    return core_->Add(std::move(value));
}

void GADoc::DeleteObject(const GAObject &object)
{
    core_->Delete(object.GetObjectNumber());
}

// ---- Version

static constexpr int versionsEnd = 100;

// "1.7" and what follows it.
static std::optional<GAVersion> parseVersion(std::string_view text)
{
    GAVersion version;
    const char *end = text.data() + text.size();
    const auto [point, majorError] = std::from_chars(text.data(), end, version.major);
    // The end is tested before the character is read. "17" fails here, and "1." fails below
    // because no digit follows the point.
    if (majorError != std::errc() || point == end || *point != '.')
        return std::nullopt;
    const auto [rest, minorError] = std::from_chars(point + 1, end, version.minor);
    return minorError == std::errc() && version.major < versionsEnd && version.minor < versionsEnd ? std::optional(version)
                                                                                                   : std::nullopt;
}

// Looks for every "%PDF-" in the searched part before trying " PDF-", and goes on to the next mark
// when no version can be parsed behind one. For "%PDF-1.7" at the very start, the result has
// offset 5 and length 3.
std::optional<GAHeaderVersion> ReadHeaderVersion(std::string_view file)
{
    const std::string_view start = file.substr(0, headerSearchLength);
    for (const std::string_view mark : {"%PDF-", " PDF-"})
        for (std::size_t found = start.find(mark); found != start.npos; found = start.find(mark, found + 1)) {
            const std::size_t offset = found + mark.size();
            // The text ends at the first character that is neither digit nor point. When there is
            // none, the length is huge and substr stops at the end of the searched part.
            const std::string_view text = start.substr(offset, start.find_first_not_of("0123456789.", offset) - offset);
            if (const auto version = parseVersion(text))
                return GAHeaderVersion{*version, offset, text.size()};
        }
    return std::nullopt;
}

static std::optional<GAVersion> readCatalogVersion(const GAObject &version)
{
    if (version.GetType() == GAType::Name)
        return parseVersion(version.GetName().GetText());
    if (version.GetType() != GAType::Number || version.GetReal() < 0 || version.GetReal() >= versionsEnd)
        return std::nullopt;
    // The small addition keeps a product just below a whole number from being cut to the one
    // beneath. A value of 1.7 gives 17 tenths and so major 1, minor 7.
    const int tenths = static_cast<int>(version.GetReal() * 10 + 0.001);
    return GAVersion{tenths / 10, tenths % 10};
}

// The result is kept in the core, so the header and catalog are examined once until SetVersion
// replaces it. A file with bytes but no version in either place throws, while a document without
// bytes gets the default 1.4.
GAVersion GADoc::GetVersion() const
{
    if (core_->version)
        return *core_->version;
    const auto found = ReadHeaderVersion(core_->file.View());
    const auto header = found ? std::optional(found->version) : std::nullopt;
    const auto catalog = core_->HasReadableRoot() ? readCatalogVersion(GetRoot().Get(kNameVersion)) : std::nullopt;
    if (!header && !catalog && core_->file.Size() > 0)
        throw GASimpleException(GError::NoVersion);
    // An empty optional compares lower than any version, so a missing one loses. Header 1.4 with
    // catalog 1.7 gives 1.7.
    core_->version = header || catalog ? std::max(header, catalog) : GAVersion();
    return *core_->version;
}

void GADoc::SetVersion(GAVersion version)
{
    if (version == GetVersion())
        return;
    // The catalog's entry has to go as well, since the higher version wins on reading: after
    // lowering to 1.4, a 1.7 left there would come back when the file is opened again.
    core_->version = version;
    core_->isModified = true;
    // The header of the saved file states the version.
    if (core_->HasReadableRoot())
        GetRoot().Remove(kNameVersion);
}

void GADoc::SetModDate(const GDateTime &date)
{
    GetOrCreateInfo().Put(kNameModDate, GAString(date.ToPDFString()));
    core_->isModDateSet = true;
}

std::optional<GDateTime> GADoc::GetCreationDate() const
{
    // An empty dictionary stands in for a missing Info, so that case and a missing date both end
    // in no value.
    const auto text = FindString(GetInfo().value_or(GADict()), kNameCreationDate);
    return text ? GDateTime::FromPDFString(text->GetText()) : std::nullopt;
}

void GADoc::SetCreationDate(const GDateTime &date)
{
    GetOrCreateInfo().Put(kNameCreationDate, GAString(date.ToPDFString()));
}

// ---- About the file

GAFileID ReadFileID(const GADict &trailer)
{
    const GAArray strings = trailer.FindArray(kNameID).value_or(GAArray());
    const auto bytesAt = [&strings](int index) {
        return strings.Get(index).GetType() == GAType::String ? strings.GetString(index).GetBytes() : std::string();
    };
    return {bytesAt(0), bytesAt(1)};
}

GAFileID GADoc::GetFileID() const
{
    return ReadFileID(core_->trailer);
}

void GADoc::SetFileID(const GAFileID &id)
{
    core_->trailer.Put(kNameID, GAArray::Of({GAString(id.permanent, true), GAString(id.current, true)}));
}

bool GADoc::IsModified() const
{
    return core_->isModified;
}

void GADoc::SetModified(bool modified)
{
    core_->isModified = modified;
}

bool GADoc::IsRepaired() const
{
    return core_->scanner.has_value();
}

bool GADoc::HasLostObjects() const
{
    return core_->scanner && core_->scanner->HasLostObjects();
}

bool GADoc::Repair()
{
    return core_->Repair();
}

std::vector<GMessageText> GADoc::GetRepairNotes() const
{
    return core_->scanner ? core_->scanner->GetNotes() : std::vector<GMessageText>();
}

bool GADoc::IsLinearized() const
{
    try {
        const GBytes file = core_->GetCurrentFile().Part(core_->GetHeaderOffset());
        GAParser parser(file.View());
        const GAObject first = parser.TakeHeader() ? parser.ParseObject() : GAObject();
        // The length stated under L must match the file counted from its header. A file that had
        // an update appended after it was linearized therefore no longer counts.
        return first.IsDict() && GADict(first).HasKey(kNameLinearized) &&
               GADict(first).FindInteger(kNameL) == static_cast<std::int64_t>(file.Size());
    } catch (const GAException &) {
        return false;
    }
}

GAEncryptionKind GADoc::GetEncryptionKind() const
{
    // This describes the file as it stands; changes waiting in pendingEncryption do not show here.
    const auto &security = core_->savedSecurity;
    if (!security)
        return GAEncryptionKind::None;
    if (security->HasCryptFilters())
        return security->UsesAES() ? GAEncryptionKind::AES : GAEncryptionKind::CryptFilters;
    return security->GetVersion() == GAEncryptionVersion::LongRC4 ? GAEncryptionKind::LongRC4 : GAEncryptionKind::ShortRC4;
}

std::string_view GADoc::GetSecurityHandlerName() const
{
    return core_->savedSecurity ? kNameStandard.GetText() : std::string_view();
}

const GAPendingEncryption &GADoc::GetPendingEncryption() const
{
    return core_->pendingEncryption;
}

void GADoc::SetPendingEncryption(GAPendingEncryption pending) const
{
    core_->pendingEncryption = std::move(pending);
}

const GPathName &GADoc::GetPathName() const
{
    return core_->path;
}

void GADoc::SetPathName(const GPathName &path)
{
    // A saved file is read on demand. Read it now, while its old path is known.
    if (core_->HasSoundFile())
        core_->GetCurrentFile();
    core_->path = path;
}

GFileType GADoc::GetFileType() const
{
    core_->path.CheckAbsolute();
    return GFileType::FromPath(core_->path);
}

void GADoc::SetFileType(const GFileType &type)
{
    // The extension is changed on a copy, so that SetPathName can still read the saved file under
    // its old path.
    GPathName path = core_->path;
    path.SetExtension(type.extension);
    SetPathName(path);
}

// Works on the stored values without resolving references. It descends into direct containers but
// stops at each reference, so loops between indirect objects cannot trap it. An array that holds
// the same reference twice counts 2.
static int countReferences(const GAObject &container, GAObjectID id)
{
    int count = 0;
    const auto add = [&](const GAObject &stored) {
        if (GANode::IsReference(stored))
            count += GANode::IDOf(stored) == id;
        else
            count += countReferences(stored, id);
    };
    if (container.IsArray())
        for (const GAObject &element : GANode::Of<GAArrayNode>(container).elements)
            add(element);
    else if (container.IsDict() || container.GetType() == GAType::Stream)
        for (const GADictNode::Entry &entry : GANode::Of<GADictNode>(GADict(container)).entries)
            add(entry.value);
    return count;
}

int GADoc::GetUseCount(const GAObject &object) const
{
    // Direct objects and those listed in the opened file's table are ruled out before the costly
    // walk.
    if (!object.IsIndirect() || core_->GetXRef().Find(object.GetID()))
        return -1;
    int count = countReferences(core_->trailer, object.GetID());
    for (const GAObject &holder : core_->GetLoadedObjects())
        count += countReferences(holder, object.GetID());
    return count;
}

GBytes GADoc::GetFileData() const
{
    return core_->GetCurrentFile();
}

std::vector<std::uint64_t> GADoc::GetRevisionEnds() const
{
    std::vector<std::uint64_t> ends = core_->GetCurrentXRef().GetRevisionEnds();
    // With the header at byte 10, an end of 500 in the table becomes 510 in the file.
    for (std::uint64_t &end : ends)
        end += core_->GetHeaderOffset();
    return ends;
}

std::uint64_t GADoc::GetByteOffset(const GAObject &object, std::optional<std::size_t> revision) const
{
    if (!object.IsIndirect())
        return 0;
    const GAXRef &current = core_->GetCurrentXRef();
    GAXRef earlier;
    // A revision index past the last one leaves the earlier table empty, so the lookup finds
    // nothing and the method throws NoOffsetForNewObject.
    if (revision && *revision < current.GetRevisionEnds().size())
        earlier = GAXRef::Read(core_->GetCurrentFile().Part(core_->GetHeaderOffset()), current.GetRevisionEnds()[*revision]);
    const GAXRef &xref = revision ? earlier : current;
    // The ID in the file is used, because a save may have written the object under another number.
    const GAXRefEntry *entry = xref.Find(core_->GetIDInFile(object.GetObjectNumber()));
    // For a compressed object, the offset field holds the number of its object stream, not a
    // position. A value of 12 leads to a second lookup of object 12, generation 0, whose entry
    // gives the place.
    if (entry && entry->kind == GAXRefEntry::Compressed)
        entry = xref.Find({static_cast<std::uint32_t>(entry->offset), 0});
    if (!entry)
        throw GAExLowLevel(GError::NoOffsetForNewObject);
    return core_->GetHeaderOffset() + entry->offset;
}

GAUndoList &GADoc::GetUndoList() const
{
    return core_->undo;
}

GADocSignal &GADoc::GetEvents() const
{
    return core_->events;
}
