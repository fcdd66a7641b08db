#pragma once

#include <QFuture>
#include <QFutureWatcher>
#include <QObject>
#include <QPromise>
#include <QTimer>

#include <concepts>
#include <coroutine>
#include <memory>
#include <optional>
#include <type_traits>

// A function of a QObject that returns QFuture<T> may co_await other futures. It starts at once, goes on in the GUI thread
// after each answer, and ends silently with its object. Awaiting gives std::optional<T>, for void a bool and for bool a Reply:
// nothing when the call failed, was cancelled, or its object is gone.
//
//     QFuture<void> Pane::refresh()
//     {
//         if (const auto text = co_await m_connection.getDashboardData())
//             show(*text);
//     }
//
// Three rules: parameters are taken by value; after each co_await flows, elements and rows are looked up again by id; what
// has to end in any case (a copy, a save) belongs to an object that lives as long as the program. What g++ 12 would compile into
// a crash is refused by the script check_awaits during the build.
//
// What blocks goes to inBackground(), whose future is awaited; what a signal answers gets an Answer.
enum class Reply { None, No, Yes };

template<class T>
struct Awaiter
{
    QFuture<T> future;
    QFutureWatcher<T> *watcher = nullptr;

    explicit Awaiter(QFuture<T> awaited) : future(std::move(awaited)) {}
    Awaiter(const Awaiter &) = delete;
    ~Awaiter()
    {
        if (!watcher)
            return;
        watcher->disconnect();
        watcher->deleteLater();
    }

    bool await_ready() const { return future.isFinished(); }

    template<class Promise>
    void await_suspend(std::coroutine_handle<Promise> waiting)
    {
        if (waiting.promise().orphan)
            return waiting.destroy();
        waiting.promise().suspended = true;
        watcher = new QFutureWatcher<T>;
        QObject::connect(watcher, &QFutureWatcherBase::finished, [waiting] {
            waiting.promise().suspended = false;
            waiting.resume();
        });
        watcher->setFuture(future);
    }

    bool hasAnswer() const { return !future.isCanceled() && future.resultCount() > 0; }

    auto await_resume()
    {
        if constexpr (std::is_void_v<T>) {
            return !future.isCanceled();
        } else if constexpr (std::is_same_v<T, bool>) {
            if (!hasAnswer())
                return Reply::None;
            return future.result() ? Reply::Yes : Reply::No;
        } else {
            return hasAnswer() ? std::optional<T>(future.result()) : std::nullopt;
        }
    }
};

template<class T>
struct FramePromise
{
    QPromise<T> promise;
    QMetaObject::Connection gone;
    bool suspended = false;
    bool orphan = false;

    FramePromise() { promise.start(); }
    ~FramePromise() { QObject::disconnect(gone); }
    QFuture<T> get_return_object() { return promise.future(); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception()
    {
        promise.setException(std::current_exception());
        promise.finish();
    }
    template<class F>
    Awaiter<F> await_transform(QFuture<F> future)
    {
        return Awaiter<F>(std::move(future));
    }
};

template<class T>
struct Returning : FramePromise<T>
{
    void return_value(T value)
    {
        this->promise.addResult(std::move(value));
        this->promise.finish();
    }
};

template<>
struct Returning<void> : FramePromise<void>
{
    void return_void() { promise.finish(); }
};

template<class T, class Owner, class... Arguments>
    requires std::derived_from<std::remove_cvref_t<Owner>, QObject>
struct std::coroutine_traits<QFuture<T>, Owner &, Arguments...>
{
    static_assert((!std::is_reference_v<Arguments> && ...), "What a reference refers to may be gone after the first co_await");

    struct promise_type : Returning<T>
    {
        template<class... Given>
        explicit promise_type(Owner &owner, Given &&...)
        {
            const auto frame = std::coroutine_handle<promise_type>::from_promise(*this);
            this->gone = QObject::connect(&owner, &QObject::destroyed, [this, frame] {
                if (this->suspended)
                    frame.destroy();
                else
                    this->orphan = true;
            });
        }
    };
};

namespace GuiLib {

// The other end of a future: called once, later, by a signal or on any thread. Copies are the same end. When the last one is
// gone without having been called, the future is cancelled.
template<class T>
class Answer
{
public:
    Answer() { m_promise->start(); }
    QFuture<T> future() const { return m_promise->future(); }
    void operator()(const T &value) const
    {
        m_promise->addResult(value);
        m_promise->finish();
    }

private:
    std::shared_ptr<QPromise<T>> m_promise = std::make_shared<QPromise<T>>();
};

// co_await pause(500)
inline QFuture<bool> pause(int milliseconds)
{
    const Answer<bool> over;
    QTimer::singleShot(milliseconds, [over] { over(true); });
    return over.future();
}

} // namespace GuiLib
