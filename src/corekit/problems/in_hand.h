#pragma once

#include "corekit/base/capacity.h"
#include "corekit/tickets/ijt.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <functional>

namespace ZECore {

// What the calling thread has in hand while the object lives: one job in one element, or a timer's call. It is noted in a
// file, so that the next start knows what was in work when the server ended, and does not try for ever what ends it.
//
// | the server has ended by                                                        | charged                       |
// |--------------------------------------------------------------------------------|-------------------------------|
// | a crash                                                                        | what that thread had in hand  |
// | a signal of another program, or the system because memory ran out              | all that was in hand          |
// | any other kill, a power cut                                                    | nobody                        |
//
// Work that was charged once is a suspect: it is tried again, but never beside another suspect. The second charge is the verdict.
// What comes to its end is cleared. Beginning and ending cost one write each, without a flush, because the system keeps what a
// dead process has written. Any thread; each object stays on its own.
class InHand
{
public:
    // The key names the same work after a restart.
    explicit InHand(const QByteArray &key);
    ~InHand();
    Q_DISABLE_COPY(InHand)

    // A key for other work than jobs.
    static QByteArray keyFor(const QStringList &parts);

    // For the start of the server: judges what the last run has left in the file, and watches for crashes from now on. Before
    // that nothing is noted.
    static void openRecord(const QString &file);

    // The job with its element and action. Otherwise each arrival that succeeds would clear the charge of the element behind it.
    static QByteArray keyOf(const IJT &ticket);

    // True for work that has ended the server too often and must not begin.
    static bool refused(const QByteArray &key);

    // For work that is charged and may be tried once more: the one place for trials. Nothing for all other work. Work that was
    // charged with others may last all night, so after ten minutes it no longer counts as a trial.
    static Needs needs(const QByteArray &key);

    // For work outside of the dispatcher: waits in line for that place, but not for longer than a trial takes.
    [[nodiscard]] static Lease waitForTrial(const QByteArray &key, std::stop_token stop);

    // To be called every few seconds. When the system kills other programs for lack of memory, that charges nobody: only a kill
    // after the last call may have been the server's.
    static void noteKillsForMemory();

    // Lets refused work begin again when its user asks for that. A mail that is not pardoned stays on its server.
    static void pardon(const QByteArray &key);

    // True for work that was in hand when the server ended, whoever was charged, and has not come to its end since.
    static bool wasCutOff(const QByteArray &key);

    // The function for another thread, which works for this one: a crash there counts as one here.
    static std::function<void()> onOtherThread(std::function<void()> work);

private:
    const QByteArray m_key;

    // The place of the entry in the file; 0 when it has none.
    qint64 m_place = 0;

    // What the thread had in hand before.
    qint64 m_outer = 0;
};

} // namespace ZECore
