/*
 * Keeps changes as pairs of functions and replays them in either direction. The groups lie in one
 * deque, oldest first, and the last undone_ of them are undone, so Undo and Redo only move that
 * border and run the records next to it. Recording is suspended during a replay, because the
 * functions call the same setters that record changes.
 */
#include "pdf/objects/undo.h"

int GAUndoList::BeginGroup()
{
    constexpr std::size_t mostGroups = 30;
    DropUndone();
    if (groups_.size() == mostGroups) {
        events_.Send(GADocEvent::UndoGroupDropped, groups_.front().id);
        groups_.pop_front();
    }
    groups_.push_back({++lastID_, {}});
    return lastID_;
}

void GAUndoList::Add(Record record)
{
    DropUndone();
    groups_.back().records.push_back(std::move(record));
}

// The first undone group stays, empty, and takes the next changes.
void GAUndoList::DropUndone()
{
    if (undone_ == 0)
        return;
    const GAUndoSuspender suspender(*this);
    for (; undone_ > 1; --undone_) {
        events_.Send(GADocEvent::UndoGroupDropped, groups_.back().id);
        groups_.pop_back();
    }
    groups_.back().records.clear();
    undone_ = 0;
}

std::size_t GAUndoList::IndexOf(int group) const
{
    return std::ranges::find(groups_, group, &Group::id) - groups_.begin();
}

void GAUndoList::Undo(int group)
{
    const std::size_t done = groups_.size() - undone_;
    if (done == 0)
        return;
    // With 5 groups of which 2 are undone, done is 3 and a single step has target 2. An unknown id
    // gives 5, which the next test rejects.
    const std::size_t target = group == oneGroup ? done - 1 : IndexOf(group);
    if (target >= done)
        return;
    {
        const GAUndoSuspender suspender(*this);
        events_.Send(GADocEvent::WillUndo, 0);
        // Later changes build on earlier ones, so groups and records both run backwards.
        for (std::size_t index = done; index-- > target; ++undone_)
            for (auto record = groups_[index].records.rbegin(); record != groups_[index].records.rend(); ++record)
                record->undo();
    }
    events_.Send(GADocEvent::DidUndo, 0);
}

void GAUndoList::Redo(int group)
{
    const std::size_t done = groups_.size() - undone_;
    const std::size_t target = group == oneGroup ? done : IndexOf(group);
    if (target < done || target >= groups_.size())
        return;
    events_.Send(GADocEvent::WillRedo, 0);
    {
        const GAUndoSuspender suspender(*this);
        // A receiver of WillRedo can still record a change. That drops the undone groups and sets
        // undone_ to 0, and the loop then redoes nothing.
        for (std::size_t index = done; index <= target && undone_ > 0; ++index, --undone_)
            for (const Record &record : groups_[index].records)
                record.redo();
    }
    events_.Send(GADocEvent::DidRedo, 0);
}

void GAUndoList::Clear()
{
    groups_.clear();
    undone_ = 0;
    lastID_ = 0;
}
