#pragma once

#include "foundation/files/path_name.h"
#include "foundation/text/encoding.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Sections of keys and texts in a "#BEGINPREFS" file, in the order of their first setting. Without a path it lives in
// memory. Copies are handles of the same module; one thread at a time.
class GPrefModule
{
public:
    // Loads the file at once. A missing file gives an empty module.
    explicit GPrefModule(GPathName file = {}, GEncoding encoding = GEncoding::UTF16);

    bool HasKey(std::string_view section, std::string_view key) const;

    // Returns an empty text when the key is missing.
    std::string GetValue(std::string_view section, std::string_view key) const;

    void SetValue(std::string_view section, std::string_view key, std::string value);

    // The same, but a transaction that is rolled back leaves this value in place.
    void SetValuePermanent(std::string_view section, std::string_view key, const std::string &value);

    // Sets all values of the other module. Keys that only this one has stay.
    void CopyFrom(const GPrefModule &other);

    void RemoveKey(std::string_view section, std::string_view key);
    void RemoveSection(std::string_view section);
    std::vector<std::string> GetSectionNames() const;
    std::vector<std::string> GetKeys(std::string_view section) const;

    // All keys of the section with their values. Empty when there is no such section.
    std::optional<std::map<std::string, std::string>> GetSection(std::string_view section) const;

    bool IsDirty() const;
    void SetDirty(bool dirty);
    bool IsDamaged() const;

    // Goes back to what was flushed last. Returns false when the file is damaged; the sections before the damage are loaded.
    bool Reload();

    // Replaces the file atomically when something has changed. A damaged file is kept as "NAME.damaged".
    void Flush();

    // Writes the module to another file, which is its file from now on.
    void SaveAs(GPathName file);

    // Takes effect when the file is written next.
    void SetEncoding(GEncoding encoding);

    // An end that keeps nothing takes all changes back to the begin; one "keep" in a nest keeps all. An end without a begin does
    // nothing.
    void BeginTransaction();
    void EndTransaction(bool keep);

private:
    struct Imp;
    std::shared_ptr<Imp> imp_;
};
