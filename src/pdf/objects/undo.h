#pragma once

#include "foundation/events/signal.h"

#include <deque>
#include <functional>
#include <vector>

enum class GADocEvent {
    WillUndo = 700,
    DidUndo = 701,
    WillRedo = 702,
    DidRedo = 703,
    WillSave = 704,
    FileWillChange = 705,
    DidSave = 706,
    Closing = 707,
    Closed = 708,
    WillInsertPages = 712,
    DidInsertPages = 713,
    DidDeletePages = 716,
    WillDeletePages = 719,
    UndoGroupDropped = 743,
};

// The second argument is the id of the group for UndoGroupDropped, and 0 otherwise. Receivers must not throw.
using GADocSignal = GSignal<GADocEvent, int>;

// The changes made to one document, in groups that are undone and redone as a whole. Nothing is recorded before the first
// group begins. The list keeps the last 30 groups, and a save empties it.
class GAUndoList
{
public:
    // Stands for the group next to the present state.
    static constexpr int oneGroup = -1;

    // One elementary change. The functions hold the objects that they need.
    struct Record
    {
        std::function<void()> undo;
        std::function<void()> redo;
    };

    explicit GAUndoList(const GADocSignal &events) : events_(events) {}

    // Begins the group that takes the following changes, and returns its id. What was undone can no longer be redone.
    int BeginGroup();

    // Undoes back to and including the group with this id. An unknown or undone group changes nothing.
    void Undo(int group = oneGroup);

    // Redoes up to and including the group with this id.
    void Redo(int group = oneGroup);

    // Forgets all groups without an event. Ids begin at 1 again.
    void Clear();

    bool IsRecording() const { return !groups_.empty() && !suspended_; }

    // Adds a change that was just made to the current group. Call it only while the list is recording.
    void Add(Record record);

private:
    friend class GAUndoSuspender;

    struct Group
    {
        int id;
        std::vector<Record> records;
    };

    void DropUndone();

    // Returns the number of groups when the id is unknown.
    std::size_t IndexOf(int group) const;

    const GADocSignal &events_;
    std::deque<Group> groups_;

    // This many groups at the end are undone.
    std::size_t undone_ = 0;
    int lastID_ = 0;
    bool suspended_ = false;
};

// Keeps the changes made during its life out of an undo list.
class GAUndoSuspender
{
public:
    explicit GAUndoSuspender(GAUndoList &list) : list_(list), wasSuspended_(list.suspended_) { list.suspended_ = true; }
    ~GAUndoSuspender() { list_.suspended_ = wasSuspended_; }
    GAUndoSuspender(const GAUndoSuspender &) = delete;
    GAUndoSuspender &operator=(const GAUndoSuspender &) = delete;

private:
    GAUndoList &list_;
    bool wasSuspended_;
};
