#pragma once

#include "pdf/document/form.h"

// Asks for the next save to be signed.
struct GOSignatureRequest
{
    // A PKCS#12 file and its password.
    GPathName credentials;
    std::string password;

    // The full name of a signature field.
    std::string field;
};

enum class GOSignatureState {
    // The field holds no signature.
    Missing,

    // The file is not what was signed, or the signature cannot be read.
    Changed,

    // The signature covers the whole file.
    Intact,

    // The signature covers an earlier revision, and whole updates follow it.
    IntactAndExtended,
};

// Creates a signature field that is its own widget on a page. The appearance becomes its AP entry, and may be missing.
GOInteractiveFormField PrepareSignature(GODocument &document, std::string_view name, int page, const GRect &rect,
                                        const std::optional<GADict> &appearance = {});

// Removes the signature field of this name with its widgets, and the form when no field is left. Returns false when there is
// none.
bool RemoveSignatureField(GODocument &document, std::string_view name);

// Checks a signature against the document's file. Whether the signer can be trusted is not examined.
GOSignatureState Verify(const GODocument &document, const GOInteractiveFormField &field);

// Saves the document with a signature. When it throws, the field is as it was and no file has been written.
void SaveSigned(GODocument &document, GADocSaveParams params, const GOSignatureRequest &request);
