#pragma once

#include <QDir>
#include <QString>

#include <chrono>
#include <mutex>
#include <stop_token>

// Remembers on disk which script calls were running when the server ended uncleanly, so that a job which crashes the server is
// not run again at every start. A call is named by a key, such as its job's id. There is one record in a process; any thread.
//
// A crash is told from a kill or a power cut by a signal handler. When it happens on the thread of a call, only that call is
// charged; otherwise all running calls are. Charged calls begin one at a time, so that the next crash charges only one of them.
class ScriptCrashRecord
{
public:
    // Marks a call as running while it lives, and clears the call's charges when it ends. It stays on one thread.
    class Call
    {
    public:
        // A call that has been charged first waits for the other charged ones, but not for long, or for a stop request.
        Call(ScriptCrashRecord &record, const QString &key, std::stop_token stop);
        ~Call();
        Q_DISABLE_COPY(Call)

    private:
        const QDir m_folder;
        const QString m_key;
        const QByteArray m_encodedKey;
        std::unique_lock<std::timed_mutex> m_turn;
    };

    // Charges the calls that the last run of the server left unfinished, and starts watching for crashes. A script that has run
    // for `longestTurn` is hardly the one that ends the server, and those that wait for it would run out of time.
    explicit ScriptCrashRecord(const QString &folder, std::chrono::milliseconds longestTurn = std::chrono::seconds(20));
    ~ScriptCrashRecord();
    Q_DISABLE_COPY(ScriptCrashRecord)

    // True when the call has ended the server too often to be tried again. Its charges are then cleared, so that it runs again
    // when somebody asks for that.
    [[nodiscard]] bool takeVerdict(const QString &key);

    // True when an earlier run of the server left the call unfinished, and it has not run to its end since.
    bool isCharged(const QString &key) const;

    // Lets a crash on the calling thread be recorded even when the thread has run out of stack. Call does this by itself.
    static void prepareThread();

private:
    void chargeUnfinishedCalls();
    void removeOldCharges();

    const QDir m_folder;
    const std::chrono::milliseconds m_longestTurn;
    std::timed_mutex m_chargedCalls;
};
