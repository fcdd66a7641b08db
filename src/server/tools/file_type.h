#pragma once

#include "server/tools/built_in_tool.h"

namespace Ostrel {

// Gives each job the chosen file type by replacing its suffix.
class FileType : public BuiltInTool
{
public:
    FileType();
    QStringList getData(const QString &property, ZECore::ILogInterface &, const QString &argument) override;

    // It only gives them another name.
    bool readsJob(const ZECore::FlowObject &) const override { return false; }

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;
};

// "_0000A3Q_a.tar.gz" of the type "PDF document (*.pdf)": "_0000A3Q_a.pdf". A type without a suffix of its own keeps the job's.
QString nameForType(const QString &fileName, bool isFolder, const QString &type);

} // namespace Ostrel
