#pragma once

#include "corekit/element/dawnlit_plugin.h"

struct SettingsValues;

// Larger jobs may keep their places for minutes or hours.
constexpr qint64 mostBytesOfSmallJob = 100 << 20;

// One of the places that all flows share for a kind of work, so that moves never wait for a script. Long processes have places in
// each flow instead.
ZECore::Need slotFor(ZECore::TaskCategory, const SettingsValues &);

// The same place, counted for the job's owner alone. His jobs may have `most` of them at once, and one in any case.
ZECore::Need shareOfOwner(ZECore::Need places, int most, const ZECore::IJT &);

// What a mail needs that is sent to this server or fetched from it: one of the server's places, and one of those for all mails.
// So a server that is slow, or means harm, leaves a place to the mails of others, and all mails leave one to files.
ZECore::Needs placesForMail(const SettingsValues &, const QString &server);

// All that has to be free before the job's next action can begin.
struct JobNeeds
{
    ZECore::Needs all() const { return element + work; }

    // For the use of the element itself: its script, its application, its connection to a server.
    ZECore::Needs element;

    // For the kind of work.
    ZECore::Needs work;
};

// No share is asked.
JobNeeds needsOf(const ZECore::IJT &, const ZECore::Flow &, const IDawnlitPlugin &tool, const SettingsValues &);

// True for a large job that may have to be copied before the element can read it. Others get the element meanwhile, and its time
// limit counts from the job's next turn.
bool leavesElementToOthers(const ZECore::IJT &, const ZECore::FlowObject &element, const IDawnlitPlugin &tool);

// Names the route of the job's next action between mounts. Empty when that is no more than a rename on a disk of this machine.
// What copies, or works on a share, may take long. So it needs a place of its route instead of one of those that all flows need
// for quick moves, and a slow or dead share holds up only the jobs that use it. No share is asked.
QString copyRouteOf(const ZECore::IJT &, const ZECore::Flow &);
