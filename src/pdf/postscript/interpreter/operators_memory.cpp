// Save, restore and the allocation mode.

#include "pdf/postscript/interpreter/operators.h"

#include <unordered_set>

namespace {

// What restore brings back besides the contents of memory. Its level is the one before the save.
struct SaveRecord : PSBody
{
    bool packing = false;
    PSUserParameters user;
    // Holds the whole stack of graphics states from before the save, not just the current one.
    std::vector<PSMatrix> graphicsStates;
};

void opSave(PSMachine &machine)
{
    // Made before memory.Save() raises the level, so the record outlives the restore that reads
    // it. Its level is also its index in openSaves: the first save has level 0 and index 0.
    SaveRecord &record = machine.memory.New<SaveRecord>();
    machine.Push(PSObject::Of(PSType::Save, record));
    record.packing = machine.packing;
    record.user = machine.user;
    machine.memory.Claim(3 * sizeof(PSMatrix));
    // The program goes on with two copies of the current matrix, and the swap puts the old stack
    // in the record. Until the restore, grestoreall therefore returns to the matrix at the time of
    // the save.
    record.graphicsStates.assign(2, machine.graphicsStates.back());
    record.graphicsStates.swap(machine.graphicsStates);
    machine.memory.MakeRoom(machine.openSaves);
    machine.openSaves.push_back(&record);
    machine.memory.Save();
}

bool stacksHoldNewerObject(PSMachine &machine, int level)
{
    machine.memory.Spend(machine.operands.size() + machine.dicts.size() + machine.frames.size());
    const auto isNewer = [level](const PSObject &object) {
        // An object with a higher level was made after the save and would be left pointing at
        // memory that the restore takes back. Files are exempt from this test.
        return object.IsComposite() && !object.Is(PSType::File) && object.body->level > level;
    };
    const auto holdsNewer = [&](const PSFrame &frame) {
        // The subject of a frame is looked at only for ForAll.
        return isNewer(frame.object) || (frame.kind == PSFrameKind::ForAll && isNewer(frame.subject));
    };
    return std::ranges::any_of(machine.operands, isNewer) || std::ranges::any_of(machine.dicts, isNewer) ||
           std::ranges::any_of(machine.frames, holdsNewer);
}

void opRestore(PSMachine &machine)
{
    auto &record = static_cast<SaveRecord &>(*machine.At(0, PSType::Save).body);
    // A save is open only while its own record stands at its level in the list. The level is
    // compared with the size first, so the index cannot run past the end.
    const bool isOpen = record.level < std::ssize(machine.openSaves) && machine.openSaves[record.level] == &record;
    Require(isOpen && !stacksHoldNewerObject(machine, record.level), PSError::InvalidRestore);
    machine.Pop();
    // Also closes the saves nested in this one: with levels 0, 1 and 2 open, restoring level 1
    // leaves only level 0.
    machine.openSaves.resize(record.level);
    machine.memory.Restore(record.level);
    machine.graphicsStates = std::move(record.graphicsStates);
    machine.packing = record.packing;
    machine.user = record.user;
    // The record itself was allocated in the mode that was current at the save, so its own flag
    // tells which mode to return to.
    machine.SetGlobal(record.global);
    // Restoring the outermost save drops this dictionary, and opInternalDict makes a new one when
    // it is next asked for.
    if (record.level == 0)
        machine.internalDict = {};
}

void opSetGlobal(PSMachine &machine)
{
    machine.SetGlobal(machine.At(0, PSType::Boolean).IsTrue());
    machine.Pop();
}

void opCurrentGlobal(PSMachine &machine)
{
    machine.Push(PSObject::Boolean(machine.memory.global));
}

void opGCheck(PSMachine &machine)
{
    machine.Replace(1, PSObject::Boolean(!machine.At(0).IsLocal()));
}

void opVMStatus(PSMachine &machine)
{
    static constexpr std::int32_t kReportedUse = 262144;
    static constexpr std::int32_t kReportedMaximum = 1048576;
    // Only the save level is real. The use and the maximum are fixed, so a program sees the same
    // figures however much it has allocated.
    for (const std::int32_t value : {machine.memory.GetLevel(), kReportedUse, kReportedMaximum})
        machine.Push(PSObject::Integer(value));
}

// There is no garbage collector to tune, so the operand is only checked.
template<std::int32_t lowest, std::int32_t highest>
void opTuneCollector(PSMachine &machine)
{
    const std::int32_t value = machine.At(0, PSType::Integer).integer;
    Require(value >= lowest && value <= highest, PSError::RangeCheck);
    machine.Pop();
}

// Objects keep no count of their references, so this walks everything that the stacks can reach.
class ReferenceCounter
{
public:
    ReferenceCounter(PSMachine &machine, const PSObject &sought) : machine_(machine), sought_(sought) {}

    // Starts from the three stacks and then works through the collections found there. The count
    // and the visited set are not reset, so one object can be used for one count only.
    std::int32_t Count()
    {
        VisitAll(machine_.operands);
        VisitAll(machine_.dicts);
        for (const PSFrame &frame : machine_.frames)
            VisitAll(std::array{frame.object, frame.subject});
        while (!waiting_.empty()) {
            const PSObject collection = waiting_.back();
            waiting_.pop_back();
            if (collection.Is(PSType::Array)) {
                // Walks the whole body and not just the interval at hand, because a body is
                // visited only once and another interval of it would be skipped later.
                VisitAll(static_cast<PSArrayBody *>(collection.body)->elements);
                continue;
            }
            for (const PSDict::Entry &entry : collection.Dict().GetEntries()) {
                // Removed entries stay in the list marked as not live, and what they hold is no
                // longer a reference.
                if (entry.live)
                    VisitAll(std::array{entry.key, entry.value});
            }
        }
        return count_;
    }

private:
    void VisitAll(std::span<const PSObject> objects)
    {
        static constexpr std::uint64_t kStepsPerCollection = 20;
        machine_.memory.Spend(objects.size());
        for (const PSObject &object : objects) {
            // Another interval of the same body does not count: the first two characters of
            // (hello) are not a reference to the whole string.
            if (object.type == sought_.type && object.body == sought_.body && object.from == sought_.from &&
                object.length == sought_.length)
                ++count_;
            if (!object.Is(PSType::Array) && !object.Is(PSType::Dict))
                continue;
            machine_.memory.Spend(kStepsPerCollection);
            // Collections are remembered by body, so one that contains itself is walked once and
            // the search comes to an end.
            if (visited_.insert(object.body).second)
                waiting_.push_back(object);
        }
    }

    PSMachine &machine_;
    PSObject sought_;
    std::int32_t count_ = 0;
    std::vector<PSObject> waiting_;
    std::unordered_set<const PSBody *> visited_;
};

// Every reference besides the operand itself counts 2.
void opRefCount(PSMachine &machine)
{
    const PSObject object = machine.At(0);
    // The count includes the operand, which is taken off again. An array that is also stored in
    // one dictionary is found twice and gives 2, while one held only by the operand stack gives 0.
    // Among the simple types, reals and operators give 0, an integer gives true and the rest give
    // false.
    if (object.type >= PSType::String)
        machine.Replace(1, PSObject::Integer(2 * (ReferenceCounter(machine, object).Count() - 1)));
    else if (object.Is(PSType::Real) || object.Is(PSType::Operator))
        machine.Replace(1, PSObject::Integer(0));
    else
        machine.Replace(1, PSObject::Boolean(object.Is(PSType::Integer)));
}

} // namespace

PSOperators GetMemoryOperators()
{
    // The names with shared are second names for the handlers of the global ones, and scheck is
    // one for gcheck.
    static constexpr PSOperator kOperators[] = {
        {"save", opSave},
        {"restore", opRestore},
        {"setglobal", opSetGlobal},
        {"setshared", opSetGlobal},
        {"currentglobal", opCurrentGlobal},
        {"currentshared", opCurrentGlobal},
        {"gcheck", opGCheck},
        {"scheck", opGCheck},
        {"vmstatus", opVMStatus},
        {"vmreclaim", opTuneCollector<-2, 2>},
        {"setvmthreshold", opTuneCollector<-1, INT32_MAX>},
        {"refcnt", opRefCount},
    };
    return kOperators;
}
