#pragma once

#include "corekit/flow/flow.h"

#include <QSet>
#include <QString>

class FlowProcessor;

// False: one of them lies on a share that hangs, and would hold up all flows. One that is only missing holds up nobody.
bool foldersAnswer(const ZECore::Flow &);

// Tells, once each, when a folder of an active flow can't be reached and when it is back. Used by one thread.
class FolderCheck
{
public:
    explicit FolderCheck(const FlowProcessor &);
    void look();

private:
    const FlowProcessor &processor_;
    QSet<QString> missing_;
};
