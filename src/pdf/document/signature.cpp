/*
 * Creates, removes, signs and verifies signature fields. Signing puts a signature dictionary with
 * reserved room into the field, then lets the save call back for the bytes that fill it. Verifying
 * goes the other way: it takes the byte ranges from the dictionary, checks that the gap between
 * them holds nothing but the signature string, and runs the CMS check over the rest. Changes to
 * fields are reported as document events, with the field as their object.
 */
#include "pdf/document/signature.h"

#include "pdf/document/document.h"
#include "pdf/document/errors.h"
#include "pdf/objects/cms.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/signature_patch.h"

#include <algorithm>

static void tellAboutField(GODocument &document, GODocEvent event, const GADict &field, const GAObject &signature = {})
{
    document.GetEvents().Send({.event = event, .object = field, .signature = signature});
}

// The page is fetched and the permission checked before the field is created, so a failure in
// either leaves the form as it was. The widget is tied to the field before it goes onto the page.
GOInteractiveFormField PrepareSignature(GODocument &document, std::string_view name, int page, const GRect &rect,
                                        const std::optional<GADict> &appearance)
{
    GOPage target = document.GetPage(page);
    document.CheckPermission(GAPermission::Change);
    const GOInteractiveFormField field = document.GetFormManager().CreateSignatureField(name);
    GOAnnotation widget(document, kNameWidget, rect);
    widget.SetDict(kNameAP, appearance);
    widget.SetField(field, true);
    target.AddAnnotation(widget);
    tellAboutField(document, GODocEvent::SignatureFieldCreated, field.GetDictionary());
    return field;
}

bool RemoveSignatureField(GODocument &document, std::string_view name)
{
    GOInteractiveFormManager form = document.GetFormManager();
    const auto field = form.FindField(name, kNameSig);
    if (!field)
        return false;
    form.RemoveField(*field);
    GADict catalog = document.GetGADoc().GetRoot();
    // Once the last field is gone, the whole form dictionary goes too, along with its signature
    // flags.
    if (GetElements(catalog.GetDict(kNameAcroForm).Get(kNameFields)).empty())
        catalog.Remove(kNameAcroForm);
    tellAboutField(document, GODocEvent::SignatureFieldRemoved, field->GetDictionary());
    return true;
}

// ---- Signing

static GADict makeSignatureDictionary(const GADoc &document, const GSignerCredentials &credentials)
{
    // The length of a signature varies by some bytes.
    constexpr std::size_t spare = 256;
    GADict signature(document.AddIndirect(GADict()));
    // A trial signature over empty input gives the size to reserve. This works because a detached
    // signature holds only a digest of the data, so its length hardly depends on how much is
    // signed.
    ReserveSignature(signature, GCMSSigner::GetSignedData(*NewMemoryInStream({}), credentials).size() + spare);
    signature.Put(kNameName, GAString::FromText(credentials.GetSubject().commonName));
    signature.Put(kNameType, kNameSig);
    signature.Put(kNameSubFilter, GNameAtom("adbe.pkcs7.detached"));
    signature.Put(kNameFilter, GNameAtom("Adobe.PPKLite"));
    signature.Put(kNameM, GAString(GDateTime().ToPDFString()));
    return signature;
}

void SaveSigned(GODocument &document, GADocSaveParams params, const GOSignatureRequest &request)
{
    GOInteractiveFormManager form = document.GetFormManager();
    const auto found = form.FindField(request.field, kNameSig);
    if (!found)
        throw GOSimpleException(GError::SignatureNotFound, {request.field});
    const GSignerCredentials credentials(request.credentials, request.password);
    params.signature = makeSignatureDictionary(document.GetGADoc(), credentials);
    // Holds the credentials by reference, so they must outlive the save below.
    params.sign = [&credentials](GInStream &ranges) { return GCMSSigner::GetSignedData(ranges, credentials); };

    GADict field = found->GetDictionary();
    const GAObject oldValue = field.Get(kNameV);
    // Kept, like the old value, so that a failed save can put both back.
    const int oldFlags = form.GetSigFlags();
    if (oldValue.IsDict()) {
        tellAboutField(document, GODocEvent::WillRemoveSignature, field, oldValue);
        field.Remove(kNameV);
        tellAboutField(document, GODocEvent::DidRemoveSignature, field, oldValue);
    }
    tellAboutField(document, GODocEvent::WillSign, field);
    // The value must be in place before saving, as the signature has to cover the field that
    // points to it.
    field.Put(kNameV, params.signature);
    form.SetSigFlags(oldFlags | GOSigFlags::SignaturesExist | GOSigFlags::AppendOnly);
    try {
        document.GetGADoc().Save(params);
    } catch (...) {
        field.Put(kNameV, oldValue);
        form.SetSigFlags(oldFlags);
        tellAboutField(document, GODocEvent::SigningFailed, field);
        throw;
    }
    tellAboutField(document, GODocEvent::DidSign, field, params.signature);
}

// ---- Verifying

namespace {
// The signed bytes are all before `end`, except for the gap.
struct SignedRanges
{
    std::uint64_t gapStart;
    std::uint64_t gapEnd;
    std::uint64_t end;
};
} // namespace

// For the numbers 0, 1000, 3000, 500 the gap runs from 1000 to 3000 and the signed part ends at
// 3500. The gap is never empty and the end never lies beyond the file, so the subtractions and
// parts taken later stay in range.
static std::optional<SignedRanges> readSignedRanges(const GADict &signature, std::uint64_t fileSize)
{
    const std::vector<double> numbers = GetNumbers(signature.Get(kNameByteRange));
    if (numbers.size() != 4 || numbers[0] != 0 || numbers[1] < 0 || numbers[2] <= numbers[1] || numbers[3] < 0 ||
        numbers[2] + numbers[3] > static_cast<double>(fileSize))
        return std::nullopt;
    return SignedRanges{std::uint64_t(numbers[1]), std::uint64_t(numbers[2]), std::uint64_t(numbers[2] + numbers[3])};
}

// The string must fill the text exactly, from its opening bracket to the last byte. Otherwise
// unsigned bytes could sit in the gap unnoticed.
static bool isJustThisString(std::string_view text, const GAString &string)
{
    GAParser parser(text);
    return text.starts_with('<') && GAString(parser.ParseObject()).GetBytes() == string.GetBytes() &&
           parser.GetPosition() == text.size();
}

// True when a revision ends here, give or take its last line end, and the rest of the file consists of further revisions.
static bool isFollowedByUpdates(const GADoc &document, std::uint64_t end)
{
    const std::vector<std::uint64_t> ends = document.GetRevisionEnds();
    const GBytes file = document.GetFileData();
    const auto isBlankBetween = [&file](std::uint64_t a, std::uint64_t b) {
        // Either position may be the greater. Equal ones give an empty text, which counts as
        // blank.
        return file.View().substr(std::min(a, b), std::max(a, b) - std::min(a, b)).find_first_not_of("\r\n") ==
               std::string_view::npos;
    };
    // The last revision is left out of the search because the signed one must have another behind
    // it. Testing for an empty list first keeps `end() - 1` valid.
    return !ends.empty() && ends.back() == file.Size() &&
           std::any_of(ends.begin(), ends.end() - 1, [&](std::uint64_t revisionEnd) { return isBlankBetween(revisionEnd, end); });
}

static GOSignatureState checkSignature(const GADoc &document, const GADict &signature)
{
    const GBytes file = document.GetFileData();
    const GAString contents = signature.GetString(kNameContents);
    const auto ranges = readSignedRanges(signature, file.Size());
    if (!ranges || !isJustThisString(file.Part(ranges->gapStart, ranges->gapEnd - ranges->gapStart).View(), contents))
        return GOSignatureState::Changed;
    const bool coversAll = ranges->end == file.Size();
    if (!coversAll && !isFollowedByUpdates(document, ranges->end))
        return GOSignatureState::Changed;
    std::vector<GSource> parts;
    // Joined without the gap, these are the bytes that the signature covers.
    parts.push_back(NewMemoryInStream(file.Part(0, ranges->gapStart)));
    parts.push_back(NewMemoryInStream(file.Part(ranges->gapEnd, ranges->end - ranges->gapEnd)));
    if (!GCMSSigner::Verify(*NewInStreamConnector(std::move(parts)), contents.GetBytes()))
        return GOSignatureState::Changed;
    return coversAll ? GOSignatureState::Intact : GOSignatureState::IntactAndExtended;
}

// Missing means that the field has no signature dictionary. Changed also stands for one that is
// malformed or cannot be read, not just for altered bytes.
GOSignatureState Verify(const GODocument &document, const GOInteractiveFormField &field)
{
    try {
        const auto signature = field.GetDictionary().FindDict(kNameV);
        return signature ? checkSignature(document.GetGADoc(), *signature) : GOSignatureState::Missing;
    } catch (const GException &) { // a signature that cannot be read proves nothing
        return GOSignatureState::Changed;
    }
}
