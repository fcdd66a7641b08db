#pragma once

#include "corekit/flow/flow.h"

#include <QStringList>

namespace Pictora {

// Looks for words in a flow; any word is enough. Secrets are never looked at. Safe on any thread, with a frozen flow.
struct FlowSearch
{
    QStringList terms;
    bool names = true;
    bool descriptions = true;
    bool elementNames = true;
    bool propertyNames = false;
    bool propertyValues = false;

    struct Hits
    {
        bool matches = false;
        QStringList elementIds;
    };
    Hits in(const ZECore::Flow &flow) const;

private:
    bool finds(const QString &text) const;
    bool findsField(const ZECore::FlowObject &object) const;
};

} // namespace Pictora
