#pragma once

#include <cstdint>

// Whether an object is selected, on top of up to 31 earlier states. It begins with nothing selected.
class GOSelection
{
public:
    bool IsSelected() const { return (states_ & 1) != 0; }

    // Sets the earlier state aside.
    void Push(bool isSelected) { states_ = states_ << 1 | std::uint32_t(isSelected); }

    // Goes back to the earlier state.
    void Pop() { states_ >>= 1; }

    // These go back to the earlier state and join it with the present one.
    void PopAnd() { Join(IsSelected() && (states_ & 2) != 0); }
    void PopOr() { Join(IsSelected() || (states_ & 2) != 0); }
    void PopXor() { Join(IsSelected() != ((states_ & 2) != 0)); }

    void Toggle() { states_ ^= 1; }

    // Pushes the present state once more, and returns it.
    bool Dup()
    {
        Push(IsSelected());
        return IsSelected();
    }

    void Clear() { states_ = 0; }

private:
    void Join(bool isSelected) { states_ = (states_ >> 1 & ~1u) | std::uint32_t(isSelected); }

    std::uint32_t states_ = 0;
};

// Flags that only the caller gives a meaning.
class GOUserFlags
{
public:
    std::uint32_t Get() const { return flags_; }
    void Set(std::uint32_t mask) { flags_ |= mask; }
    void Clear(std::uint32_t mask) { flags_ &= ~mask; }

private:
    std::uint32_t flags_ = 0;
};
