/*
 * Reads and writes document properties that exist twice, in the Info dictionary and in the XMP
 * packet. A table maps each Info key to its packet properties, and a comparison of modification
 * dates, made once and kept, settles which side Get believes. Set writes to both sides, but the
 * packet is only held in memory until PrepareSave stores it. FollowInfo rebuilds the unstored part
 * of the packet from Info after an undo or a redo.
 */
#include "pdf/document/doc_info.h"

#include <algorithm>

namespace {
// One row ties an Info key to a packet property, named by its namespace and local name. The kind
// tells how the value is laid out in XMP.
struct Property
{
    GNameAtom key;
    const char *schema;
    const char *name;
    GOXMPKind kind;
};
} // namespace

static constexpr char basic[] = "http://ns.adobe.com/xap/1.0/";
static constexpr char dublinCore[] = "http://purl.org/dc/elements/1.1/";
static constexpr char pdf[] = "http://ns.adobe.com/pdf/1.3/";
static constexpr char pdfx[] = "http://www.npes.org/pdfx/ns/id/";

// A key with two rows is written to both; the first one that is there is read.
static constexpr Property properties[] = {
    {kNameCreationDate, basic, "CreateDate", GOXMPKind::Date},
    {kNameSubject, dublinCore, "description", GOXMPKind::Localized},
    {kNameAuthor, dublinCore, "creator", GOXMPKind::OrderedList},
    {kNameCreator, basic, "CreatorTool", GOXMPKind::Text},
    {kNameKeywords, dublinCore, "subject", GOXMPKind::List},
    {kNameKeywords, pdf, "Keywords", GOXMPKind::Text},
    {kNameProducer, pdf, "Producer", GOXMPKind::Text},
    {kNameModDate, basic, "ModifyDate", GOXMPKind::Date},
    {kNameTitle, dublinCore, "title", GOXMPKind::Localized},
    {kNameCopyright, pdf, "Copyright", GOXMPKind::Text},
    {kNameTrapped, pdf, "Trapped", GOXMPKind::Text},
    {kNameMetadataDate, basic, "MetadataDate", GOXMPKind::Date},
    {kNameGTS_PDFXVersion, pdfx, "GTS_PDFXVersion", GOXMPKind::Text},
};

// ModDate and MetadataDate are not listed because PrepareSave stamps them itself.
static constexpr GNameAtom synchronised[] = {kNameCreationDate, kNameSubject, kNameAuthor,    kNameCreator, kNameKeywords,
                                             kNameProducer,     kNameTitle,   kNameCopyright, kNameTrapped};

GOXMPMetadata &GODocInfo::GetMetadata()
{
    // Once this has been called, PrepareSave stores a packet even if the document had none.
    // Methods that only read therefore check for the Metadata key first.
    if (!metadata_)
        metadata_.emplace(document_);
    return *metadata_;
}

std::string GODocInfo::GetInfoText(GNameAtom key) const
{
    const auto info = document_.GetInfo();
    const GAObject value = info ? info->Get(key) : GAObject();
    // "Trapped" is a name, not a string.
    if (value.GetType() == GAType::Name)
        return std::string(value.GetName().GetText());
    return value.GetType() == GAType::String ? GAString(value).GetText() : std::string();
}

std::optional<std::string> GODocInfo::GetMetadataText(GNameAtom key)
{
    if (!metadata_ && !document_.GetRoot().HasKey(kNameMetadata))
        return std::nullopt;
    // Keywords has two rows: the Dublin Core list is tried first, and the PDF property only when
    // the list is absent.
    for (const Property &property : properties)
        if (property.key == key)
            if (const auto text = GetMetadata().Get(property.schema, property.name, property.kind))
                return text;
    return std::nullopt;
}

void GODocInfo::SetMetadataText(GNameAtom key, std::string_view text)
{
    for (const Property &property : properties)
        if (property.key == key)
            GetMetadata().Set(property.schema, property.name, property.kind, text);
}

bool GODocInfo::IsInfoNewer()
{
    if (!infoWins_) {
        // A missing date counts as older than any other.
        const auto dateOf = [](const std::optional<std::string> &text) {
            // Missing and unreadable dates both become the start of the system clock's epoch.
            return GDateTime::FromPDFString(text.value_or("")).value_or(GDateTime(std::chrono::sys_seconds()));
        };
        auto metadataDate = GetMetadataText(kNameMetadataDate);
        if (!metadataDate)
            metadataDate = GetMetadataText(kNameModDate);
        // Info has to be strictly newer. With Info at 12:00 and the packet at 11:00 Info wins;
        // with equal dates, or with none on either side, the packet does.
        infoWins_ = dateOf(GetInfoText(kNameModDate)) > dateOf(metadataDate);
    }
    return *infoWins_;
}

std::string GODocInfo::Get(GNameAtom key)
{
    const std::string info = GetInfoText(key);
    // An empty Info entry falls through to the packet even when Info is newer.
    if (!info.empty() && IsInfoNewer())
        return info;
    return GetMetadataText(key).value_or(info);
}

void GODocInfo::Set(GNameAtom key, std::string_view text)
{
    // The decision has to be made before anything is written, because setting ModDate changes one
    // of the dates it compares.
    IsInfoNewer();
    SetMetadataText(key, text);
    unstored_.insert(key);
    SetInfoText(key, text);
}

void GODocInfo::SetInfoText(GNameAtom key, std::string_view text)
{
    GADict info = document_.GetOrCreateInfo();
    if (key == kNameTrapped)
        info.Put(key, text.empty() ? GAObject() : GNameAtom(text));
    else if (key == kNameModDate)
        document_.SetModDate(GDateTime::FromPDFString(text).value_or(GDateTime()));
    else
        info.Put(key, GAString::FromText(text));
}

// A property that is right already is left alone. Writing it again would drop its other languages, and split its items at commas.
void GODocInfo::Synchronise(GNameAtom key)
{
    const std::string text = Get(key);
    // An empty text or an unreadable creation date is copied to neither side, so it overwrites
    // nothing.
    if (text.empty() || (key == kNameCreationDate && !GDateTime::FromPDFString(text)))
        return;
    for (const Property &property : properties)
        if (property.key == key && GetMetadata().Get(property.schema, property.name, property.kind) != text)
            GetMetadata().Set(property.schema, property.name, property.kind, text);
    SetInfoText(key, text);
}

void GODocInfo::PrepareSave()
{
    if (!metadata_ && !document_.GetRoot().HasKey(kNameMetadata))
        return;
    for (const GNameAtom key : synchronised)
        Synchronise(key);
    // One time stamp serves Info and both dates of the packet. As written here they are equal, and
    // a later comparison of them favours the packet.
    const std::string now = GDateTime().ToPDFString();
    Set(kNameModDate, now);
    SetMetadataText(kNameMetadataDate, now);
    GetMetadata().Store(document_);
    // The keys are forgotten only after the packet is stored, since until then FollowInfo needs
    // them.
    unstored_.clear();
}

void GODocInfo::FollowInfo()
{
    metadata_.reset();
    // The keys stay in the set, so that a further undo or redo can apply them again. Entries that
    // are now empty in Info keep what the stored packet says.
    for (const GNameAtom key : unstored_)
        if (const std::string text = GetInfoText(key); !text.empty())
            SetMetadataText(key, text);
}
