#pragma once

#include "pdf/objects/document.h"

class GODocument;

// A field of a document's form. It is a view of the field's dictionary and cheap to copy.
class GOInteractiveFormField
{
public:
    explicit GOInteractiveFormField(GADict dictionary) : dictionary_(std::move(dictionary)) {}

    const GADict &GetDictionary() const { return dictionary_; }
    std::string GetPartialName() const;

    // Returns the partial names of the ancestors and the field's own, joined by ".".
    std::string GetFullName() const;

    // Returns the field's own entry, or else that of the nearest ancestor.
    GAObject GetInherited(GNameAtom key) const;

    // Returns Btn, Tx, Ch or Sig, or the empty name.
    GNameAtom GetFieldType() const;

    // True when the field is its own widget, or when its first kid is a widget rather than a field.
    bool HasWidget() const;

    bool operator==(const GOInteractiveFormField &other) const { return dictionary_.IsSame(other.dictionary_); }

private:
    // Returns the field's dictionary and those above it, the nearest first.
    std::vector<GADict> GetLineage() const;

    GADict dictionary_;
};

// Returns the dictionaries and all below them, widgets included, down to the greatest depth that is allowed.
std::vector<GADict> CollectFieldTrees(const std::vector<GADict> &roots);

// The bits of a form's SigFlags.
namespace GOSigFlags {
enum : int { SignaturesExist = 1, AppendOnly = 2 };
} // namespace GOSigFlags

// The interactive form of one document. It keeps nothing of its own.
class GOInteractiveFormManager
{
public:
    explicit GOInteractiveFormManager(GODocument &document) : document_(&document) {}

    // Returns the top-level fields of a type, and only those with or without a widget when that is asked for.
    std::vector<GOInteractiveFormField> GetFields(GNameAtom type, std::optional<bool> withWidget = {}) const;

    // Returns all fields, each followed by its descendants, and each once even when the tree runs in circles.
    std::vector<GOInteractiveFormField> GetAllFields() const;

    // Returns the last field of this name, and of this type when one is given.
    std::optional<GOInteractiveFormField> FindField(std::string_view fullName, std::optional<GNameAtom> type = {}) const;

    // Creates a top-level field, and the form when there is none.
    GOInteractiveFormField CreateSignatureField(std::string_view name);

    // Copies a field of another document with its descendants and what it inherits, and makes it a top-level field here.
    // The copied widgets lie on no page.
    GOInteractiveFormField CopyField(const GOInteractiveFormField &field);

    // Removes a field with its descendants, and takes their widgets off the pages.
    void RemoveField(const GOInteractiveFormField &field);

    int GetSigFlags() const;
    void SetSigFlags(int flags);

private:
    GAObject GetFormEntry(GNameAtom key) const;
    GADict GetOrCreateForm();
    GOInteractiveFormField AddField(const GADict &field);

    GODocument *document_;
};
