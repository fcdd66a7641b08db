#include "supportkit/environment/entries_manager.h"

#include <atomic>

namespace {

std::atomic<IFrameworkEntriesManager *> currentManager{nullptr};

} // namespace

IFrameworkEntriesManager *IFrameworkEntriesManager::instance()
{
    return currentManager;
}

IFrameworkEntriesManager::IFrameworkEntriesManager()
{
    IFrameworkEntriesManager *none = nullptr;
    currentManager.compare_exchange_strong(none, this);
}

IFrameworkEntriesManager::~IFrameworkEntriesManager()
{
    IFrameworkEntriesManager *self = this;
    currentManager.compare_exchange_strong(self, nullptr);
}
