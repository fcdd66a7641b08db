/*
 * Keeps the manager in an atomic pointer, which its constructor sets and its destructor clears;
 * the pointer owns nothing.
 */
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
    currentManager = this;
}

IFrameworkEntriesManager::~IFrameworkEntriesManager()
{
    currentManager = nullptr;
}
