/*
 * Saves a document, either by appending an update to the bytes it already has or by writing the
 * whole file anew. GADoc::Save merges the waiting encryption changes into the request, renews the
 * file identifier, chooses the security handler and stores it in the trailer; then a FileSaver
 * writes. FileSaver tries the update first where the request allows one and falls back to the full
 * file. The identifier has to be settled before the handler is chosen, because a new handler
 * derives its keys from the permanent part. When writing throws, the encryption entry and the
 * version are put back.
 */
#include "foundation/events/progress.h"
#include "foundation/streams/output_file.h"
#include "pdf/objects/digest.h"
#include "pdf/objects/document_core.h"
#include "pdf/objects/linearized.h"
#include "pdf/objects/signature_patch.h"
#include "pdf/objects/update_writer.h"

#include <unistd.h>

// The first identifier names the document, the second one this state of it.
static void renewFileID(GADoc &document, const GPathName &target)
{
    std::string input = GDateTime().ToPDFString() + target.GetNativeString();
    GNameAtom key;
    GAObject value;
    // Save has put the new modification date into this dictionary by now, so the date goes into
    // the digest as well.
    for (GADictIterator entries(document.GetOrCreateInfo()); entries.Next(key, value);)
        if (value.GetType() == GAType::String)
            input += GAString(value).GetBytes();
    const GAFileID old = document.GetFileID();
    // The old identifier goes in too, because two saves may happen in the same second.
    const std::string now = MD5(input + old.current);
    // The key of an encrypted file depends on the permanent identifier, even on an empty one.
    const bool isEncrypted = document.GetTrailer().HasKey(kNameEncrypt);
    // Without encryption, a document that has no identifier gets the same digest twice. An
    // encrypted one keeps its empty permanent part. The trailer still shows the state before this
    // save, so a file that is now encrypted for the first time gets a permanent part first.
    document.SetFileID({old.permanent.empty() && !isEncrypted ? now : old.permanent, now});
}

static bool changesEncryption(const GADocSaveParams &params)
{
    // A password that is present but empty is a change too, since it asks for the password to go.
    // Settings that are all Keep are none.
    return params.userPassword || params.ownerPassword || (params.encryption && *params.encryption != GAEncryptionSettings());
}

// The handler for this save; none leaves the file readable by everybody.
static std::optional<GAStandardSecurityHandler>
chooseSecurity(const GADoc &document, const std::optional<GAStandardSecurityHandler> &current, const GADocSaveParams &params)
{
    if (current && (params.removeEncryption || changesEncryption(params)) && !current->HasOwnerAccess())
        throw GAExLowLevel(GError::OwnerPasswordNeeded);
    if (params.removeEncryption)
        return std::nullopt;
    // Has to come after the test for removal, which would otherwise hand back the current handler.
    if (!changesEncryption(params))
        return current;
    if (current) {
        // Works on a copy, so that savedSecurity of the document stays as it was if the change or
        // the save throws.
        GAStandardSecurityHandler changed = *current;
        changed.ChangePasswords(params.userPassword, params.ownerPassword, params.encryption);
        return changed.HasPassword() ? std::optional(changed) : std::nullopt;
    }
    const std::string user = params.userPassword.value_or("");
    const std::string owner = params.ownerPassword.value_or("");
    // Settings alone encrypt nothing: a plain document needs at least one password that isn't
    // empty.
    if (user.empty() && owner.empty())
        return std::nullopt;
    return GAStandardSecurityHandler(user, owner, document.GetFileID().permanent,
                                     params.encryption.value_or(GAEncryptionSettings()));
}

static GAVersion getNeededVersion(const GAStandardSecurityHandler &security)
{
    // AES has to be asked about first, because such a handler has crypt filters too and would get
    // 1.5 instead of 1.6.
    if (security.UsesAES())
        return {1, 6};
    if (security.HasCryptFilters())
        return {1, 5};
    return {1, security.GetVersion() == GAEncryptionVersion::LongRC4 ? 4 : 1};
}

static void storeSecurity(GADoc &document, const std::optional<GAStandardSecurityHandler> &security)
{
    if (!security) {
        document.GetTrailer().Remove(kNameEncrypt);
        return;
    }
    // A new object each time. The old dictionary stays untouched, and Save can put it back when
    // writing fails.
    const GADict encrypt(document.AddIndirect(GADict()));
    security->WriteEncryptDictionary(encrypt);
    document.GetTrailer().Put(kNameEncrypt, encrypt);
    // Raises the version but doesn't lower it: AES lifts 1.4 to 1.6 and leaves 1.7 alone.
    if (document.GetVersion() < getNeededVersion(*security))
        document.SetVersion(getNeededVersion(*security));
}

// A removal that waits comes before everything else, and then what the caller asks for.
static GADocSaveParams withPending(GADocSaveParams params, const GAPendingEncryption &pending)
{
    if (pending.removeEncryption) {
        params.removeEncryption = true;
        return params;
    }
    // What the caller gives wins, even an empty password, because the test is for presence and not
    // for content.
    const auto take = [](auto &wanted, const auto &waiting) {
        if (!wanted)
            wanted = waiting;
    };
    take(params.encryption, pending.encryption);
    take(params.ownerPassword, pending.ownerPassword);
    take(params.userPassword, pending.userPassword);
    return params;
}

bool GADocSaveParams::IsIncremental() const
{
    // Bytes already in the file are encrypted with the old key, so a change of the encryption has
    // to write all of them again.
    return incremental && !removeEncryption && !changesEncryption(*this);
}

namespace {
// Writes the file of one save.
class FileSaver
{
public:
    // Keeps references and a pointer to the caller's objects, so the saver must not outlive them.
    // A null security_ means a file without encryption.
    FileSaver(GADocCore &core, const GADocSaveParams &params, const GPathName &target,
              const std::optional<GAStandardSecurityHandler> &security)
        : core_(core), params_(params), target_(target), security_(security ? &*security : nullptr)
    {
    }

    GASavedFile Save()
    {
        std::optional<GASavedFile> saved = params_.IsIncremental() ? SaveUpdate() : std::nullopt;
        return saved ? std::move(*saved) : SaveFull();
    }

private:
    GASavedFile SaveFull();

    // Gives nothing when the document has no sound file to append to.
    std::optional<GASavedFile> SaveUpdate();
    std::optional<GAHeaderVersion> FindHeaderToRewrite() const;
    void StateVersionInCatalog() const;
    bool TargetHolds(const GBytes &file) const;

    GADocCore &core_;
    const GADocSaveParams &params_;
    const GPathName &target_;
    const GAStandardSecurityHandler *security_;
};
} // namespace

GASavedFile FileSaver::SaveFull()
{
    GFileOutStream out(target_, params_.existing);
    GALinearizedWriter writer(core_.GetHandle(), params_.mergeDuplicates, security_);
    if (params_.linearized)
        writer.WriteLinearized(out);
    else
        writer.WriteFull(out);
    if (params_.sign) {
        // The place of the signature is known only once everything is written, and the patch has
        // to go in before Commit.
        const GASignaturePatch patch = SignFile({}, out.GetWritten(), writer.GetOffset(params_.signature), params_);
        out.Patch(patch.offset, patch.bytes);
    }
    out.Commit();
    // The stamp is taken after Commit, so that it describes the finished file. TargetHolds
    // compares it at the next save.
    return {writer.Finish(), GFileStamp::Of(target_)};
}

static bool hasSignatures(const GADoc &document)
{
    const GAObject form = document.GetRoot().Get(kNameAcroForm);
    return form.IsDict() && GADict(form).FindInteger(kNameSigFlags).value_or(0) != 0;
}

// Before version 1.4 only the header can state the version. A signed file keeps its header, which the signatures cover.
std::optional<GAHeaderVersion> FileSaver::FindHeaderToRewrite() const
{
    constexpr GAVersion firstWithCatalogEntry{1, 4};
    const GADoc document = core_.GetHandle();
    if (document.GetVersion() >= firstWithCatalogEntry || document.GetRoot().HasKey(kNameVersion))
        return std::nullopt;
    if (params_.sign || hasSignatures(document))
        return std::nullopt;
    const auto header = ReadHeaderVersion(core_.GetCurrentFile().View());
    // For a header of 1.2 and a document of 1.3 this gives the header, with the place and length
    // that SaveUpdate patches.
    return header && header->version != document.GetVersion() ? header : std::nullopt;
}

void FileSaver::StateVersionInCatalog() const
{
    const GADoc document = core_.GetHandle();
    const GNameAtom version(document.GetVersion().ToText());
    const auto header = ReadHeaderVersion(core_.GetCurrentFile().View());
    // A header of 1.4 and a document of 1.6 need the entry; a header of 1.7 already says enough.
    if ((!header || document.GetVersion() > header->version) && document.GetRoot().Get(kNameVersion) != version)
        document.GetRoot().Put(kNameVersion, version);
}

bool FileSaver::TargetHolds(const GBytes &file) const
{
    // Appending is right only if the file on disk is still the one in memory. Had it grown by 200
    // bytes, all offsets in the update would be wrong by 200.
    return target_ == core_.path && GFileStamp::Of(target_) == core_.GetCurrentStamp() &&
           core_.GetCurrentStamp().size == file.Size();
}

std::optional<GASavedFile> FileSaver::SaveUpdate()
{
    if (!core_.HasSoundFile())
        return std::nullopt;
    const auto staleHeader = FindHeaderToRewrite();
    // Comes before the update is made, so that the changed catalog becomes part of it.
    if (!staleHeader)
        StateVersionInCatalog();
    GAUpdateWriter writer(core_.GetHandle(), params_.mergeDuplicates, security_);
    // The writer has read more objects, which may have shown that the file needs a repair.
    if (!core_.HasSoundFile())
        return std::nullopt;
    const GBytes file = core_.GetCurrentFile();
    std::string update = writer.MakeUpdate();
    if (params_.sign) {
        // The writer counts from the header, while the patch needs a place within the update. With
        // the header at 10, a signature at 5000 and a file of 4810 bytes, that is 200.
        const std::uint64_t offset = core_.GetHeaderOffset() + writer.GetOffset(params_.signature) - file.Size();
        const GASignaturePatch patch = SignFile(file, GBytes(update), offset, params_);
        update.replace(patch.offset, patch.bytes.size(), patch.bytes);
    }
    // A new header can't be appended, so that case copies the whole file. It doesn't occur
    // together with signing, as FindHeaderToRewrite gives nothing then.
    if (!staleHeader && TargetHolds(file)) {
        AppendToFile(target_, update);
    } else {
        GFileOutStream out(target_);
        out.Write(file.View());
        out.Write(update);
        if (staleHeader) {
            // With a length of 5, the version 1.3 is written as three characters and two spaces.
            std::string version = core_.GetHandle().GetVersion().ToText();
            // Spaces keep the length, since no offset in the file may change.
            version.resize(staleHeader->length, ' ');
            out.Patch(staleHeader->offset, version);
        }
        out.Commit();
    }
    return GASavedFile{writer.Finish(), GFileStamp::Of(target_)};
}

void GADoc::Save(const GADocSaveParams &wanted)
{
    const GProgressStep step(1);
    const GADocSaveParams params = withPending(wanted, core_->pendingEncryption);
    const GPathName target = params.path.IsEmpty() ? core_->path : params.path;
    target.CheckAbsolute();
    // Checked before the document is changed. A target that doesn't exist yet passes.
    if (target.IsFile() && ::access(target.GetNativeString().c_str(), W_OK) != 0)
        throw GASimpleException(GError::TargetNotWritable);
    {
        const GAUndoSuspender suspender(core_->undo);
        // A date that was set explicitly is kept for this one save; the flag is cleared at the
        // end.
        if (!core_->isModDateSet)
            GetOrCreateInfo().Put(kNameModDate, GAString(GDateTime().ToPDFString()));
        // Follows the date, which goes into the digest, and precedes chooseSecurity, which needs
        // the permanent identifier.
        renewFileID(*this, target);
        const auto security = chooseSecurity(*this, core_->savedSecurity, params);
        core_->events.Send(GADocEvent::WillSave, 0);
        core_->events.Send(GADocEvent::FileWillChange, 0);

        // Read after the events, so that a failure doesn't undo what was changed while they were
        // handled.
        const GAObject encrypt = GetTrailer().Get(kNameEncrypt);
        const GAVersion version = GetVersion();
        try {
            if (params.removeEncryption || changesEncryption(params))
                storeSecurity(*this, security);
            core_->SetSavedFile(target, FileSaver(*core_, params, target, security).Save());
        } catch (...) {
            if (!GetTrailer().Get(kNameEncrypt).IsSame(encrypt))
                GetTrailer().Put(kNameEncrypt, encrypt);
            // storeSecurity may have raised the version for the new cipher.
            core_->version = version;
            throw;
        }
        core_->savedSecurity = security;
    }
    // Reached only after a successful save. After a failure the waiting encryption changes and the
    // modified flag remain for the next attempt.
    core_->isModDateSet = false;
    core_->isModified = false;
    core_->pendingEncryption = {};
    core_->undo.Clear();
    core_->events.Send(GADocEvent::DidSave, 0);
}
