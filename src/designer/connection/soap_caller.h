#pragma once

#include "designer/widgets/await.h"

#include <QString>

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

struct Namespace;
struct soap;

// How long a call may be silent, in seconds.
enum class Patience {
    // For what is asked periodically.
    Poll = 5,
    // For what is asked while the user goes on working.
    Question = 60,
    // There is no limit, but the user can cancel.
    Work = 0,
};

// Makes one SOAP call after the other on a thread of its own. A call that failed, was aborted or whose caller has gone gives
// a cancelled future. May be asked from any thread.
class SoapCaller
{
public:
    struct Peer
    {
        const Namespace *namespaces = nullptr;

        // Its name in the folder of sockets.
        const char *service = nullptr;

        bool unicode = true;
    };
    explicit SoapCaller(Peer peer);

    // Aborts the running call and joins the thread.
    ~SoapCaller();

    // True while a call runs or waits.
    bool isPending() const;

    // Ends the running call at once, and the work that is queued behind it.
    void abort();

    template<class Result>
    QFuture<Result> call(Patience patience, std::function<std::optional<Result>(soap *, const char *address)> operation)
    {
        const GuiLib::Answer<Result> answer;
        const QFuture<Result> future = answer.future();
        enqueue(patience, [answer, operation = std::move(operation)](soap *context, const char *address) -> Delivery {
            return [answer, result = operation(context, address)] {
                if (result)
                    answer(*result);
            };
        });
        return future;
    }

private:
    using Delivery = std::function<void()>;
    using Operation = std::function<Delivery(soap *, const char *address)>;
    struct Call
    {
        Patience patience = Patience::Question;
        Operation operation;
    };
    void enqueue(Patience patience, Operation operation);
    void work(const std::stop_token &stop);
    Delivery make(const Call &call);

    const Peer m_peer;
    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::deque<Call> m_waiting;
    bool m_running = false;
    bool m_aborted = false;
    int m_socket = -1;

    // Declared last, so that it is joined before the other members are destroyed.
    std::jthread m_thread;

    friend struct SocketHooks;
};
