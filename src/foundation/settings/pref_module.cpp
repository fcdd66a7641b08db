/*
 * Keeps the sections of a settings file in memory and writes them back on demand. Reload decodes
 * and parses the file, the setters and removers change the sections and mark them dirty, and Flush
 * writes them out if that mark is set. A transaction is a snapshot of the sections and the mark,
 * which its end either drops or puts back. All of this state is in the shared Imp.
 */
#include "foundation/settings/pref_module.h"

#include "foundation/settings/pref_text.h"
#include "foundation/streams/output_file.h"

#include <algorithm>

struct GPrefModule::Imp
{
    GPathName file;
    GEncoding encoding;
    std::vector<GPrefSection> sections;
    // What a module without a file has flushed last.
    std::vector<GPrefSection> flushed;
    // The sections as they were when the outermost transaction began.
    std::vector<GPrefSection> sectionsBefore;
    int transactions = 0;
    bool dirty = false;
    bool dirtyBefore = false;
    bool kept = false;
    bool damaged = false;

    GPrefSection *Find(std::string_view name)
    {
        const auto found = std::ranges::find(sections, name, &GPrefSection::name);
        return found == sections.end() ? nullptr : &*found;
    }
    const std::string *Find(std::string_view section, std::string_view key)
    {
        GPrefSection *const found = Find(section);
        return found ? found->Find(key) : nullptr;
    }
};

GPrefModule::GPrefModule(GPathName file, GEncoding encoding) : imp_(new Imp{std::move(file), encoding})
{
    Reload();
}

bool GPrefModule::HasKey(std::string_view section, std::string_view key) const
{
    return imp_->Find(section, key) != nullptr;
}

std::string GPrefModule::GetValue(std::string_view section, std::string_view key) const
{
    const std::string *const value = imp_->Find(section, key);
    return value ? *value : std::string();
}

// Works on the current sections as well as on the snapshot of a transaction.
static void setIn(std::vector<GPrefSection> &sections, std::string_view section, std::string_view key, std::string value)
{
    auto found = std::ranges::find(sections, section, &GPrefSection::name);
    if (found == sections.end())
        found = sections.insert(found, GPrefSection{std::string(section)});
    found->Set(key, std::move(value));
}

void GPrefModule::SetValue(std::string_view section, std::string_view key, std::string value)
{
    setIn(imp_->sections, section, key, std::move(value));
    imp_->dirty = true;
}

void GPrefModule::SetValuePermanent(std::string_view section, std::string_view key, const std::string &value)
{
    SetValue(section, key, value);
    if (imp_->transactions == 0)
        return;
    // The snapshot gets the value too, because a rollback puts the snapshot back as it is. It is
    // also marked dirty, or a Flush after the rollback would not write the value.
    setIn(imp_->sectionsBefore, section, key, value);
    imp_->dirtyBefore = true;
}

void GPrefModule::CopyFrom(const GPrefModule &other)
{
    for (const std::string &section : other.GetSectionNames())
        for (const std::string &key : other.GetKeys(section))
            SetValue(section, key, other.GetValue(section, key));
}

void GPrefModule::RemoveKey(std::string_view section, std::string_view key)
{
    // A section that loses its last key stays in memory, but WritePrefText leaves it out, so it is
    // gone after the next load. The module becomes dirty even if there was nothing to remove.
    if (GPrefSection *const found = imp_->Find(section))
        std::erase_if(found->values, [key](const auto &value) { return value.first == key; });
    imp_->dirty = true;
}

void GPrefModule::RemoveSection(std::string_view section)
{
    std::erase_if(imp_->sections, [section](const GPrefSection &each) { return each.name == section; });
    imp_->dirty = true;
}

std::vector<std::string> GPrefModule::GetSectionNames() const
{
    std::vector<std::string> names;
    for (const GPrefSection &section : imp_->sections)
        names.push_back(section.name);
    return names;
}

std::vector<std::string> GPrefModule::GetKeys(std::string_view section) const
{
    std::vector<std::string> keys;
    if (const GPrefSection *const found = imp_->Find(section))
        for (const auto &[key, value] : found->values)
            keys.push_back(key);
    return keys;
}

std::optional<std::map<std::string, std::string>> GPrefModule::GetSection(std::string_view section) const
{
    const GPrefSection *const found = imp_->Find(section);
    if (!found)
        return std::nullopt;
    // The map sorts by key; GetKeys gives the order of the file. A section without keys gives an
    // empty map, not nullopt.
    return std::map<std::string, std::string>(found->values.begin(), found->values.end());
}

bool GPrefModule::IsDirty() const
{
    return imp_->dirty;
}

void GPrefModule::SetDirty(bool dirty)
{
    imp_->dirty = dirty;
}

bool GPrefModule::IsDamaged() const
{
    return imp_->damaged;
}

static std::string decode(std::string_view bytes, GEncoding encoding)
{
    constexpr std::string_view markOfUTF8 = "\xEF\xBB\xBF";
    if (bytes.starts_with(markOfUTF8))
        return decode(bytes.substr(markOfUTF8.size()), GEncoding::System);
    // A byte order mark outranks the chosen encoding. Without a mark, a module set to UTF16 reads
    // the bytes in the system's encoding, so a plain text file that was made by hand loads too.
    const bool marked = bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF");
    std::string text;
    const GEncoding unmarked = encoding == GEncoding::UTF16 ? GEncoding::System : encoding;
    ToText(bytes, marked ? GEncoding::UTF16 : unmarked, text);
    return text;
}

// UTF-16 is written with the low byte first. It is also used for a text that the chosen encoding cannot hold.
static std::string encode(const std::string &text, GEncoding encoding)
{
    std::string bytes;
    if (encoding != GEncoding::UTF16 && FromText(text, encoding, bytes) == GConversion::Exact)
        return bytes;
    // The mark goes through the swap with the text: FE FF becomes FF FE, by which decode
    // recognizes the file as UTF-16.
    FromText("\uFEFF" + text, GEncoding::UTF16, bytes);
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
        std::swap(bytes[i], bytes[i + 1]);
    return bytes;
}

bool GPrefModule::Reload()
{
    // For a module with a file this list is empty, so a missing file gives no sections. An open
    // transaction is not touched: a rollback after this still returns to its snapshot.
    imp_->sections = imp_->flushed;
    imp_->dirty = imp_->damaged = false;
    if (imp_->file.IsEmpty() || !imp_->file.IsFile())
        return true;
    const GBytes bytes = GBytes::OfFile(imp_->file);
    imp_->damaged = !ReadPrefText(decode(bytes.View(), imp_->encoding), imp_->sections);
    return !imp_->damaged;
}

void GPrefModule::Flush()
{
    if (!imp_->dirty)
        return;
    if (imp_->file.IsEmpty()) {
        imp_->flushed = imp_->sections;
    } else {
        // The copy must come before the file is replaced, since the sections hold just what could
        // be read before the damage.
        if (imp_->damaged)
            imp_->file.CopyFile(GPathName(imp_->file.GetNativeString() + ".damaged"), true);
        GFileOutStream out(imp_->file);
        out.Write(encode(WritePrefText(imp_->sections), imp_->encoding));
        out.Commit();
    }
    // Reached only if nothing was thrown, so after a failed write the module is still dirty and
    // can be flushed again.
    imp_->dirty = imp_->damaged = false;
}

void GPrefModule::SaveAs(GPathName file)
{
    imp_->file = std::move(file);
    imp_->flushed.clear();
    imp_->damaged = false;
    // Forces Flush to write even an unchanged module. The damage was that of the old file, so no
    // copy of the new path is made.
    imp_->dirty = true;
    Flush();
}

void GPrefModule::SetEncoding(GEncoding encoding)
{
    imp_->encoding = encoding;
}

void GPrefModule::BeginTransaction()
{
    if (imp_->transactions++ > 0)
        return;
    imp_->sectionsBefore = imp_->sections;
    imp_->dirtyBefore = imp_->dirty;
    imp_->kept = false;
}

void GPrefModule::EndTransaction(bool keep)
{
    if (imp_->transactions == 0)
        return;
    // If an inner end keeps and the outermost does not, the changes still stay. The decision falls
    // when the count is back at 0.
    imp_->kept = imp_->kept || keep;
    if (--imp_->transactions > 0)
        return;
    if (!imp_->kept) {
        imp_->sections = std::move(imp_->sectionsBefore);
        imp_->dirty = imp_->dirtyBefore;
    }
    imp_->sectionsBefore.clear();
}
