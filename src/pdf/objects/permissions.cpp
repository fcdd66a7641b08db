/*
 * Works out which actions a document allows, as a mask of permission flags. The level of a
 * certifying signature is read first, from the catalog down to the signature's references. It then
 * gates the grants that the bits of P give, so a change needs the consent of both. Without a
 * security handler the signature alone decides.
 */
#include "pdf/objects/document_core.h"

// What a certifying signature allows: no changes, forms and signing, comments too.
enum class Certified { Nothing, Forms, Comments, All };

static Certified readCertification(const GADoc &document)
{
    // Each step gives nothing when the one before did, so a broken chain skips the loop and ends
    // as All.
    const auto permissions = document.GetRoot().FindDict(kNamePerms);
    const auto signature = permissions ? permissions->FindDict(kNameDocMDP) : std::nullopt;
    const auto references = signature ? signature->FindArray(kNameReference) : std::nullopt;
    for (int i = 0; references && i < references->GetCount(); ++i) {
        const GAObject reference = references->Get(i);
        if (!reference.IsDict() || !(GADict(reference).Get(kNameTransformMethod) == kNameDocMDP))
            continue;
        const auto parameters = GADict(reference).FindDict(kNameTransformParams);
        const auto level = parameters ? parameters->FindInteger(kNameP) : std::nullopt;
        enum { FormsLevel = 2, CommentsLevel = 3 };
        // A missing P counts as 2 and allows forms. Values other than 2 and 3, such as 1 or 7,
        // allow nothing.
        if (level.value_or(FormsLevel) == FormsLevel)
            return Certified::Forms;
        return level == CommentsLevel ? Certified::Comments : Certified::Nothing;
    }
    return Certified::All;
}

unsigned GADoc::GetPermissions() const
{
    using namespace GAPermission;
    const auto &security = core_->savedSecurity;
    const Certified certified = readCertification(*this);
    const bool mayChange = certified != Certified::Nothing;
    const bool mayAnnotate = certified == Certified::Comments || certified == Certified::All;
    if (!security)
        return mayChange ? ~0u : ~(Change | Assemble);

    // What each bit of P grants.
    struct Grant
    {
        int bit;
        bool applies;
        unsigned permissions;
    };
    // In the first revision the Print and Copy bits also grant high resolution and accessibility,
    // whose own bits are then ignored.
    const bool isOld = security->GetRevision() == GAEncryptionRevision::First;
    const Grant grants[] = {
        {GAPermissionBit::Print, true, Print},
        {GAPermissionBit::Print, isOld, PrintHighResolution},
        {GAPermissionBit::Change, mayChange, Change | Assemble},
        {GAPermissionBit::Copy, true, Copy},
        {GAPermissionBit::Copy, isOld, Accessibility},
        {GAPermissionBit::Annotate, mayAnnotate, Annotate | FillInForms},
        {GAPermissionBit::FillInForms, !isOld && mayChange, FillInForms},
        {GAPermissionBit::Accessibility, !isOld, Accessibility},
        {GAPermissionBit::Assemble, !isOld && mayChange, Assemble},
        {GAPermissionBit::PrintHighResolution, !isOld, PrintHighResolution},
    };
    unsigned permissions = security->HasOwnerAccess() ? Owner : 0u;
    // Bits are numbered from 1: bit 3 is tested after a shift by 2, so it has the value 4.
    for (const Grant &grant : grants)
        if (grant.applies && (security->GetPermissionBits() >> (grant.bit - 1) & 1) != 0)
            permissions |= grant.permissions;
    return permissions;
}
