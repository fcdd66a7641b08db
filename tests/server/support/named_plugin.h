#pragma once

#include "corekit/element/dawnlit_plugin.h"

// A plug-in that only has a name.
class NamedPlugin : public IDawnlitPlugin
{
public:
    explicit NamedPlugin(const QString &name) : name_(name) {}
    QString getName() const override { return name_; }
    QString getShortName() const override { return name_; }

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override { return ZECore::JobResult::Finalize; }

private:
    const QString name_;
};
