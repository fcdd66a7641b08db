#include "foundation/streams/output_file.h"
#include "pdf/objects/digest.h"
#include "pdf/objects/document_core.h"
#include "pdf/objects/writer.h"

// The first identifier names the document, the second one this state of it.
static void renewFileID(GADoc &document, const GPathName &target)
{
    std::string input = GDateTime().ToPDFString() + target.GetNativeString();
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries(document.GetOrCreateInfo()); entries.Next(key, value);)
        if (value.GetType() == GAType::String)
            input += GAString(value).GetBytes();
    const GAString now(MD5(input), true);
    const auto old = document.GetTrailer().FindArray(kNameID);
    const GAObject first = old ? old->Get(0) : GAObject();
    const bool isEncrypted = document.GetTrailer().HasKey(kNameEncrypt); // its key was made from an empty identifier
    const GAObject kept = first.GetType() == GAType::String ? first : isEncrypted ? GAString("", true) : now;
    document.GetTrailer().Put(kNameID, GAArray::Of({kept, now}));
}

static bool changesEncryption(const GADocSaveParams &params)
{
    return params.userPassword || params.ownerPassword || (params.encryption && *params.encryption != GAEncryptionSettings());
}

static std::string getFirstID(const GADoc &document)
{
    return document.GetTrailer().GetArray(kNameID).GetString(0).GetBytes();
}

// The handler for this save; none leaves the file readable by everybody.
static std::optional<GAStandardSecurityHandler>
chooseSecurity(const GADoc &document, const std::optional<GAStandardSecurityHandler> &current, const GADocSaveParams &params)
{
    if (current && (params.removeEncryption || changesEncryption(params)) && !current->HasOwnerAccess())
        throw GAExLowLevel(GError::OwnerPasswordNeeded);
    if (params.removeEncryption)
        return std::nullopt;
    if (!changesEncryption(params))
        return current;
    if (current) {
        GAStandardSecurityHandler changed = *current;
        changed.ChangePasswords(params.userPassword, params.ownerPassword, params.encryption);
        return changed.HasPassword() ? std::optional(changed) : std::nullopt;
    }
    const std::string user = params.userPassword.value_or(""), owner = params.ownerPassword.value_or("");
    if (user.empty() && owner.empty())
        return std::nullopt;
    return GAStandardSecurityHandler(user, owner, getFirstID(document), params.encryption.value_or(GAEncryptionSettings()));
}

static void storeSecurity(GADoc &document, const std::optional<GAStandardSecurityHandler> &security)
{
    if (!security) {
        document.GetTrailer().Remove(kNameEncrypt);
        return;
    }
    if (!document.GetTrailer().FindDict(kNameEncrypt))
        document.GetTrailer().Put(kNameEncrypt, document.AddIndirect(GADict()));
    security->WriteEncryptDictionary(document.GetTrailer().GetDict(kNameEncrypt));
}

void GADoc::Save(const GADocSaveParams &params)
{
    const GPathName target = params.path.IsEmpty() ? core_->path : params.path;
    target.CheckAbsolute();
    if (!core_->isModDateSet)
        SetModDate(GDateTime());
    renewFileID(*this, target);
    const auto security = chooseSecurity(*this, core_->savedSecurity, params);
    try {
        GFileOutStream out(target);
        storeSecurity(*this, security);
        GADocWriter(*this, params.mergeDuplicates, security ? &*security : nullptr).WriteFull(out);
        out.Commit();
    } catch (...) {
        storeSecurity(*this, core_->savedSecurity);
        throw;
    }
    core_->savedSecurity = security;
    core_->path = target;
    core_->isModDateSet = false;
}
