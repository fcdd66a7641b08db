#pragma once

#include <QVariant>

#include <functional>
#include <memory>
#include <stop_token>

namespace platform {

struct AutomationError
{
    int code;
    QString source, description;
};             // thrown by invoke, caught by the script engines
class Dispatch // a late-bound object: members by name, letter case ignored
{
public:
    enum Access { Call = 1, Set = 4 }; // Call also reads a property
    virtual ~Dispatch() = default;
    virtual QVariant invoke(const QString &member, Access access, const QVariantList &arguments) = 0;
};
using DispatchPtr = std::shared_ptr<Dispatch>; // travels inside QVariant
using AutomationEvents = std::function<void(const QString &event, const QVariantList &arguments)>;
DispatchPtr createObject(const QString &progId, std::stop_token stop = {},
                         AutomationEvents events = {}); // null: nobody speaks for it
void registerAutomation(const QString &progId, std::function<DispatchPtr(AutomationEvents)> factory); // in-process double

} // namespace platform
