/*
 * Charges a job for its work and memory, makes its objects, and lets a restore undo changes to
 * arrays and dictionaries. New bodies are paid for first and then stamped with the save level by
 * Adopt. Changes go through Journal, which copies the old contents the first time a body is
 * touched after a save. Save notes the length of the local journal, and Restore rolls back to that
 * mark, so a change that skips Journal cannot be undone.
 */
#include "pdf/postscript/interpreter/memory.h"

#include "foundation/errors/limits.h"

// An entry, the room that its vector keeps spare, and its slots.
static constexpr std::uint64_t kDictEntryCost = 3 * sizeof(PSDict::Entry);

PSMemory::PSMemory() : stepsLeft_(GLimits::Get().scriptSteps), bytesLeft_(GLimits::Get().scriptMemory)
{
    // The set takes its storage from the arena, where a table given up by rehashing would stay as
    // dead memory.
    static constexpr std::size_t kNamesOfAFont = 2000;
    names_.reserve(kNamesOfAFont);
}

PSMemory::~PSMemory()
{
    // Runs before the members are destroyed, while the arena still holds the bodies.
    for (PSBody *body : bodies_)
        body->~PSBody();
}

void PSMemory::Claim(std::uint64_t bytes)
{
    // Comparing first keeps the unsigned balance from wrapping; a claim for exactly what is left
    // succeeds.
    if (bytes > bytesLeft_)
        throw PSLimitReached{PSError::VMError};
    bytesLeft_ -= bytes;
}

void PSMemory::Adopt(PSBody &body)
{
    body.global = global;
    body.level = GetLevel();
    // Starting at the current level means that a new body is not journaled for changes made before
    // the next save.
    body.journalLevel = GetLevel();
    bodies_.push_back(&body);
}

PSObject PSMemory::FindName(std::string_view text) const
{
    PSObject name;
    if (const auto found = names_.find(text); found != names_.end()) {
        name.type = PSType::Name;
        // The set never moves its elements, so this pointer stays good while other names are
        // added.
        name.name = &*found;
    }
    return name;
}

PSObject PSMemory::Name(std::string_view text)
{
    // Hashing reads the whole text, so known names cost steps too: 100 bytes cost 12, and 40 more
    // if the name is new.
    SpendOnBytes(text.size());
    PSObject name = FindName(text);
    if (name.Is(PSType::Null)) {
        static constexpr std::uint64_t kStepsPerNewName = 40;
        Spend(kStepsPerNewName);
        Claim(text.size() + sizeof(std::string) + kAllocationOverhead);
        name.type = PSType::Name;
        name.name = &*names_.emplace(text).first;
    }
    return name;
}

PSObject PSMemory::NewString(std::size_t length)
{
    Claim(length);
    PSStringBody &body = New<PSStringBody>();
    // The extra byte gives even an empty string an address of its own; it lies outside the
    // interval and is not cleared.
    body.bytes = static_cast<char *>(arena_.allocate(length + 1, 1));
    std::fill_n(body.bytes, length, 0);
    return PSObject::Of(PSType::String, body).Interval(0, length);
}

PSObject PSMemory::NewString(std::string_view bytes)
{
    const PSObject string = NewString(bytes.size());
    std::ranges::copy(bytes, string.Bytes().begin());
    return string;
}

PSObject PSMemory::NewArray(std::size_t length)
{
    Claim(length * sizeof(PSObject));
    PSArrayBody &body = New<PSArrayBody>();
    body.elements.resize(length);
    return PSObject::Of(PSType::Array, body).Interval(0, length);
}

PSObject PSMemory::NewArray(std::span<const PSObject> elements)
{
    const PSObject array = NewArray(elements.size());
    // Written without the journal, as nobody can have seen the new body yet.
    std::ranges::copy(elements, array.Elements().begin());
    return array;
}

// Entries are paid for as they come; the claim here only refuses a capacity that could never be filled.
PSObject PSMemory::NewDict(std::size_t capacity)
{
    Claim(capacity + 2 * kAllocationOverhead);
    PSDict &dict = New<PSDict>();
    dict.contents_.capacity = static_cast<std::uint32_t>(std::max<std::size_t>(capacity, 1));
    return PSObject::Of(PSType::Dict, dict);
}

PSObject PSMemory::KeyOf(const PSObject &key)
{
    Require(!key.Is(PSType::Null), PSError::TypeCheck);
    // A string key is stored as a name, so later changes to the string do not disturb the entry.
    if (key.Is(PSType::String))
        return Name(key.Text());
    return key.Is(PSType::Name) ? key.AsExecutable(false) : key;
}

// A body goes into the journal before its first change after a save. Global ones are only brought back by the outermost.
template<class Contents>
void PSMemory::Journal(PSBody &body, const Contents &contents, std::uint64_t size)
{
    // With three saves open, a local body is held against level 3 but a global one against level
    // 1. The global one is thus copied once at most until the outermost restore.
    const int level = body.global ? std::min(GetLevel(), 1) : GetLevel();
    if (body.journalLevel >= level)
        return;
    std::vector<JournalEntry> &journal = body.global ? globalJournal_ : localJournal_;
    // All charges come before the entry is added, so a limit reached here leaves body and journal
    // as they were.
    SpendOnBytes(size + kAllocationOverhead);
    Claim(size);
    MakeRoom(journal);
    journal.push_back({&body, body.journalLevel, size, contents});
    body.journalLevel = level;
}

// Copies the whole body even if the array is a short interval of it. Ask for the span again after
// a save, since writing through an older one bypasses the journal.
std::span<PSObject> PSMemory::ElementsToChange(const PSObject &array)
{
    auto &body = static_cast<PSArrayBody &>(*array.body);
    Journal(body, body.elements, body.elements.size() * sizeof(PSObject));
    return array.Elements();
}

void PSMemory::PrepareChange(PSDict &dict)
{
    // The copy is charged at half the usual cost, so ten entries count as fifteen times the size
    // of one.
    Journal(dict, dict.contents_, dict.GetEntries().size() * kDictEntryCost / 2);
}

void PSMemory::Put(PSDict &dict, const PSObject &key, const PSObject &value)
{
    // Must come first, because the copy has to hold the contents from before the change.
    PrepareChange(dict);
    if (dict.Put(key, value))
        Claim(kDictEntryCost);
}

void PSMemory::Remove(PSDict &dict, const PSObject &key)
{
    PrepareChange(dict);
    dict.Remove(key);
}

void PSMemory::Restrict(PSDict &dict, std::uint8_t allowed)
{
    PrepareChange(dict);
    // Rights can only be taken away here, but they are part of the journaled contents, so a
    // restore brings them back.
    dict.contents_.access &= allowed;
}

void PSMemory::Save()
{
    MakeRoom(saveMarks_);
    saveMarks_.push_back(localJournal_.size());
}

// The level must be below GetLevel(). With marks 3, 8 and 12, Restore(1) cuts the local journal to
// 8 entries and leaves one save open.
void PSMemory::Restore(int level)
{
    RollBack(localJournal_, saveMarks_[level]);
    saveMarks_.resize(level);
    if (level == 0)
        RollBack(globalJournal_, 0);
}

void PSMemory::RollBack(std::vector<JournalEntry> &journal, std::size_t mark)
{
    // Goes from the newest entry to the oldest, so a body that was copied at several levels ends
    // with its earliest contents.
    for (; journal.size() > mark; journal.pop_back()) {
        JournalEntry &entry = journal.back();
        // Elements are copied back in place, which keeps the array's storage where it was.
        if (auto *elements = std::get_if<std::vector<PSObject>>(&entry.contents))
            std::ranges::copy(*elements, static_cast<PSArrayBody *>(entry.body)->elements.begin());
        else
            static_cast<PSDict *>(entry.body)->contents_ = std::move(std::get<PSDict::Contents>(entry.contents));
        entry.body->journalLevel = entry.journalLevel;
        // Returns what the copy cost; bytes claimed for the journal's own room or for new
        // dictionary entries stay spent.
        bytesLeft_ += entry.size;
    }
}

void RequireStorable(bool intoGlobal, std::span<const PSObject> objects)
{
    Require(!intoGlobal || std::ranges::none_of(objects, &PSObject::IsLocal), PSError::InvalidAccess);
}
