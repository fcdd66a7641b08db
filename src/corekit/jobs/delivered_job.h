#pragma once

#include "corekit/tickets/ijt.h"

#include <QString>

namespace ZECore {

// What the server remembers of a job that it has put into a last folder or on a site. "Overwrite" replaces any file there, but
// a folder only while it is what a job has left, and no job that came later. Any thread.
//
// The disk keeps it with the file, where it outlives renames and restarts. Where a disk can't, and for sites, a record of the
// server's own does.
struct DeliveredJob
{
    // What becomes of a newcomer whose name is taken.
    enum class Answer { Replaces, GetsVersion, GetsOtherName };

    // The job as this file, which is about to get its last name. Without a file the fingerprint is left to the caller.
    static DeliveredJob of(const IJT &, const QString &file = {});

    // For a file or folder whose name at this path is taken.
    Answer answerAt(const QString &path, bool isFolder) const;

    // True while the item at this path is what the job has left there.
    bool isStill(const QString &path) const;

    // True for "front/print.pdf" and "back/print.pdf" of one order. Neither is a new version of the other.
    bool isOtherPartThan(const DeliveredJob &) const;

    // Whether this job is known to have arrived after the one with that stamp.
    bool isLaterThan(quint64 otherArrival) const;

    // For a path that another job has, the one with a checksum that tells the two apart.
    QString distinctPath(const QString &path) const;

    // Tells a folder from others, and from the same one on another server, which counts its own arrivals.
    static quint64 numberOfFolder(const QString &folder);

    // The same job, as this file that is to get this name.
    DeliveredJob renamed(const QString &file, const QString &name) const;

    // False where the disk has no place for it.
    [[nodiscard]] bool writeTo(const QString &file) const;

    // What the next flow has to know of the job with this name. What an element has cut off is not passed on: there, "Prices.pdf"
    // replaces yesterday's, which was made from "Prices.30.eps".
    DeliveredJob forNextFlow(const QString &name) const;

    // For a file that comes into a flow. When another flow has left it there, its new ticket gets what tells the job from others
    // of the same name.
    static void passOn(const QString &path, IJT &newcomer);

    // The name for a file that comes into a flow: "print.pdf" for "print~3F2A91C0.pdf", when that is a part of an order that had
    // to give way to another one, and passOn() still tells the two apart.
    static QString ownName(const QString &path);

    QString toText() const;
    static DeliveredJob fromText(const QString &);

    // The one that the disk has kept with the item, or else the record of its place.
    static DeliveredJob at(const QString &path);

    // The record, by the paths of files or the names of places on sites. It forgets the oldest.
    static void openRecord(const QString &file);
    void record(const QString &place) const;
    static DeliveredJob recordOf(const QString &place);

    // IJT::getArrivalStamp(): the later job has the greater one. 0 for what is no job, or none that is remembered.
    quint64 arrival = 0;

    // How the item looked, and its name; see Extent::fingerprint.
    quint64 fingerprint = 0;

    // Jobs that came from the same file have the same number; see IJT::getFamilyID().
    quint64 family = 0;

    // Tells the parts of one order apart; see IJT::getPart().
    quint64 part = 0;

    // The number of the folder out of which another flow was to take it; see numberOfFolder(). In that flow it keeps its place in
    // the order of arrival: a corrected job may have overtaken it. What people put into another folder has just arrived there.
    // 0 for others.
    quint64 nextSource = 0;

    // The whole name of a job from which an element has cut something off, or in which the server had to replace characters. Else
    // empty.
    QString wholeName;
};

} // namespace ZECore
