#include "pdf/objects/document_core.h"

// What a certifying signature allows: no changes, forms and signing, comments too.
enum class Certified { Nothing = 0, Forms = 2, Comments = 3, All = 0xFFFF };

static Certified readCertification(const GADoc &document)
{
    const auto permissions = document.GetRoot().FindDict(kNamePerms);
    const auto signature = permissions ? permissions->FindDict(kNameDocMDP) : std::nullopt;
    const auto references = signature ? signature->FindArray(kNameReference) : std::nullopt;
    for (int i = 0; references && i < references->GetCount(); ++i) {
        const GAObject reference = references->Get(i);
        if (!reference.IsDict() || !(GADict(reference).Get(kNameTransformMethod) == kNameDocMDP))
            continue;
        const auto parameters = GADict(reference).FindDict(kNameTransformParams);
        const auto level = parameters ? parameters->FindInteger(kNameP) : std::nullopt;
        return level.value_or(2) == 2 ? Certified::Forms : level == 3 ? Certified::Comments : Certified::Nothing;
    }
    return Certified::All;
}

// Bits of the answer: 0x1 print, 0x2 print well, 0x4 change, 0x8 annotate, 0x10 fill in forms, 0x20 assemble, 0x40 read
// aloud, 0x80 copy, 0x100 all of it.
unsigned GADoc::GetPermissions() const
{
    const auto &security = core_->security;
    const int certified = static_cast<int>(readCertification(*this));
    if (!security)
        return certified != 0 ? ~0u : ~0x24u;
    const auto grants = [bits = security->GetPermissionBits()](int number) { return (bits >> (number - 1) & 1) != 0; };
    const bool print = grants(3), copy = grants(5);
    const bool change = grants(4) && certified != 0, annotate = grants(6) && (certified & 1) != 0;
    unsigned permissions = security->HasOwnerAccess() ? 0x100 : 0;
    if (security->GetRevision() == 2)
        return permissions | (print ? 0x03 : 0) | (change ? 0x24 : 0) | (copy ? 0xC0 : 0) | (annotate ? 0x18 : 0);
    permissions |= (change ? 0x24 : 0) | (print ? 0x01 : 0) | (copy ? 0x80 : 0) | (annotate ? 0x18 : 0);
    permissions |= (grants(9) && (certified & 2) != 0 ? 0x10 : 0) | (grants(10) ? 0x40 : 0);
    return permissions | (grants(11) && certified != 0 ? 0x20 : 0) | (grants(12) ? 0x02 : 0);
}
