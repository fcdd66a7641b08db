#pragma once

#include "pdf/postscript/interpreter/dictionary.h"

#include <algorithm>
#include <memory_resource>
#include <unordered_set>
#include <variant>

// The job has used up its time (Timeout) or its memory (VMError). A program cannot catch this.
struct PSLimitReached
{
    PSError error;
};

// The arena of one job, its names, the journal behind save and restore, and the account of what the job has cost.
// Nothing is freed before the arena goes. Work and memory beyond GLimits throw PSLimitReached.
class PSMemory
{
public:
    PSMemory();
    ~PSMemory();
    PSMemory(const PSMemory &) = delete;
    PSMemory &operator=(const PSMemory &) = delete;

    // Accounts for work. A step is about as much as one simple operator.
    void Spend(std::uint64_t steps)
    {
        if (steps > stepsLeft_)
            throw PSLimitReached{PSError::Timeout};
        stepsLeft_ -= steps;
    }

    // Accounts for copying or comparing that many bytes.
    void SpendOnBytes(std::uint64_t bytes) { Spend(bytes / kBytesPerStep); }

    // Accounts for memory before it is allocated.
    void Claim(std::uint64_t bytes);

    // Grows a vector or string, at the job's cost, so that it can take more elements.
    template<class Container>
    void MakeRoom(Container &container, std::size_t more = 1)
    {
        if (container.capacity() - container.size() >= more)
            return;
        const std::size_t capacity = std::max(container.size() + more, container.capacity() * 2);
        Claim(capacity * sizeof(typename Container::value_type));
        container.reserve(capacity);
    }

    // Makes a body in the current allocation mode.
    template<class Body, class... Arguments>
    Body &New(Arguments &&...arguments)
    {
        Claim(sizeof(Body) + kAllocationOverhead);
        MakeRoom(bodies_);
        auto *body = new (arena_.allocate(sizeof(Body), alignof(Body))) Body(std::forward<Arguments>(arguments)...);
        Adopt(*body);
        return *body;
    }

    // Returns the literal name with this text.
    PSObject Name(std::string_view text);

    // Returns a null object when no such name exists yet.
    PSObject FindName(std::string_view text) const;

    PSObject NewString(std::size_t length);
    PSObject NewString(std::string_view bytes);
    PSObject NewArray(std::size_t length);
    PSObject NewArray(std::span<const PSObject> elements);
    PSObject NewDict(std::size_t capacity);

    // Turns a string into its name and an executable name into the literal one. Null is a typecheck.
    PSObject KeyOf(const PSObject &key);

    // These change an array or dictionary without asking for access rights. Keys come from KeyOf or Name.
    std::span<PSObject> ElementsToChange(const PSObject &array);
    void Put(PSDict &dict, const PSObject &key, const PSObject &value);
    void Remove(PSDict &dict, const PSObject &key);
    void Restrict(PSDict &dict, std::uint8_t allowed);

    // Returns the number of open saves.
    int GetLevel() const { return static_cast<int>(saveMarks_.size()); }

    void Save();

    // Undoes the changes to local arrays and dictionaries since that level; at level 0 to global ones too.
    // Strings keep their changes.
    void Restore(int level);

    // The allocation mode.
    bool global = true;

private:
    static constexpr std::uint64_t kBytesPerStep = 8;
    static constexpr std::uint64_t kAllocationOverhead = 48;

    struct JournalEntry
    {
        PSBody *body;
        int journalLevel;
        std::uint64_t size;
        std::variant<std::vector<PSObject>, PSDict::Contents> contents;
    };

    struct TextHash : std::hash<std::string_view>
    {
        using is_transparent = void;
    };

    void Adopt(PSBody &body);
    template<class Contents>
    void Journal(PSBody &body, const Contents &contents, std::uint64_t size);
    void PrepareChange(PSDict &dict);
    void RollBack(std::vector<JournalEntry> &journal, std::size_t mark);

    std::uint64_t stepsLeft_;
    std::uint64_t bytesLeft_;
    std::pmr::monotonic_buffer_resource arena_;

    // They lie in the arena, which does not run their destructors.
    std::vector<PSBody *> bodies_;

    std::pmr::unordered_set<std::string, TextHash, std::equal_to<>> names_{&arena_};
    std::vector<JournalEntry> localJournal_;
    std::vector<JournalEntry> globalJournal_;

    // The length of the local journal at each open save.
    std::vector<std::size_t> saveMarks_;
};

// Sets the allocation mode for as long as it lives.
class PSAllocationMode
{
public:
    PSAllocationMode(PSMemory &memory, bool global) : memory_(memory), previous_(memory.global) { memory.global = global; }
    ~PSAllocationMode() { memory_.global = previous_; }
    PSAllocationMode(const PSAllocationMode &) = delete;
    PSAllocationMode &operator=(const PSAllocationMode &) = delete;

private:
    PSMemory &memory_;
    bool previous_;
};

// Raises invalidaccess when a local object is among those that are to be stored in a global one.
void RequireStorable(bool intoGlobal, std::span<const PSObject> objects);
