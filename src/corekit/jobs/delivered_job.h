#pragma once

#include "corekit/tickets/ijt.h"

#include <QString>

namespace ZECore {

// What the server remembers of a job that it has put into a last folder or on a site. By this it decides what becomes of the next
// one of the same name. Any thread.
//
// With "Overwrite", the newcomer
// - gets a checksum into its name beside a job of which it is no new version: another part of the same order, or one that came
//   with another name.
// - gets a version number beside a job that came later, and beside a folder that is not just what a job has left. That may hold
//   years of work.
// - replaces everything else.
//
// A folder out of which another flow takes the jobs has still to hand them on. So nothing is replaced there, and the newcomer
// gets a number, with which it counts as a new job in the next flow. Of all others, that flow learns what tells them apart, and
// its last folder decides by that.
//
// The disk keeps all this with the file, where it outlives renames and restarts. Where a disk can't, and for sites, a record of
// the server's own does.
struct DeliveredJob
{
    // What becomes of a newcomer whose name is taken.
    enum class Answer { Replaces, GetsVersion, GetsOtherName };

    // The job as this file, which is about to get its last name. Without a file the fingerprint is left to the caller.
    static DeliveredJob of(const IJT &, const QString &file = {});

    // For a file or folder whose name at this path is taken.
    Answer answerAt(const QString &path, bool isFolder) const;

    // For a path that another job has, the one with a checksum that tells the two apart.
    QString distinctPath(const QString &path) const;

    // The same job, as this file that is to get this name.
    DeliveredJob renamed(const QString &file, const QString &name) const;

    // True while the item at this path is what the job has left there.
    bool isStill(const QString &path) const;

    // True for "front/print.pdf" and "back/print.pdf" of one order. Neither is a new version of the other.
    bool isOtherPartThan(const DeliveredJob &) const;

    // Whether this job is known to have arrived after the one with that stamp.
    bool isLaterThan(quint64 otherArrival) const;

    // What the next flow is to know of the job that is left for it at this path. What an element has cut off is not passed on:
    // there, "Prices.pdf" replaces yesterday's, which was made from "Prices.30.eps".
    DeliveredJob forNextFlow(const QString &path) const;

    // What a flow that takes the item from this path is to know of it. That is nothing when people have put it there, or changed
    // it.
    static DeliveredJob takenFrom(const QString &path);

    // The name under which that flow takes it: "print.pdf" for "print~3F2A91C0.pdf", when that is a part of an order.
    QString ownName(const QString &path) const;

    // Writes the rest into its new ticket.
    void passOnTo(IJT &newcomer) const;

    // False where the disk has no place for it.
    [[nodiscard]] bool writeTo(const QString &file) const;

    QString toText() const;
    static DeliveredJob fromText(const QString &);

    // The one that the disk has kept with the item, or else the record of its place.
    static DeliveredJob at(const QString &path);

    // The record, by the paths of files or the names of places on sites. It forgets the oldest.
    static void openRecord(const QString &file);
    void record(const QString &place) const;
    static DeliveredJob recordOf(const QString &place);

    // The order that it belongs to: jobs that came from the same file have the same number. See IJT::getFamilyID().
    quint64 family = 0;

    // Tells the parts of that order apart; see IJT::getPart().
    quint64 part = 0;

    // The whole name of a job from which an element has cut something off, or in which the server had to replace characters. Else
    // empty.
    QString wholeName;

    // When it came: the later job has the greater one; see IJT::getArrivalStamp(). 0 for what is no job, or none that is
    // remembered.
    quint64 arrival = 0;

    // The number of the folder out of which another flow was to take it, else 0. Only there it keeps its place in the order of
    // arrival: a corrected job may have overtaken it. What people put into another folder has just arrived.
    quint64 nextSource = 0;

    // How the item looked, and its name; see Extent::fingerprint.
    quint64 fingerprint = 0;
};

} // namespace ZECore
