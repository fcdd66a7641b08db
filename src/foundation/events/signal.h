#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

// Receivers run in the order of connection and may connect and leave during delivery. One thread at a time.
template<class... Args>
class GSignal
{
public:
    // The receiver stays connected as long as the result is held.
    [[nodiscard]] std::shared_ptr<void> Connect(std::function<void(Args...)> receiver)
    {
        auto held = std::make_shared<Receiver>(std::move(receiver));
        receivers_.push_back(held);
        return held;
    }

    void Send(Args... args) const
    {
        std::erase_if(receivers_, [](const auto &receiver) { return receiver.expired(); });
        const auto now = receivers_;
        for (const auto &receiver : now)
            if (const auto held = receiver.lock())
                (*held)(args...);
    }

private:
    using Receiver = std::function<void(Args...)>;
    mutable std::vector<std::weak_ptr<Receiver>> receivers_;
};
