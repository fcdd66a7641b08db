#pragma once

#include "configurators/frame/adobe_configurator.h"

namespace configurators {

// All that InDesign and InDesign Server have in common. A job is a document, or a package folder that holds one with its fonts
// and images.
class InDesignPluginBase : public IAdobeConfigurator
{
protected:
    // `suppressDialogs` is empty for the server, which shows none.
    InDesignPluginBase(const QString &name, const QString &suppressDialogs);

private:
    QString getRunScriptTemplate() const override;
    void completeScript(ZECore::JobRun &run, const JobScript &script, JobScriptParts &parts) const override;
    void lendFonts(ZECore::JobRun &run, const QString &package) const;
    QString applicationFontsFolder() const;
};

} // namespace configurators
