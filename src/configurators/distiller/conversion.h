#pragma once

#include "corekit/element/delivery.h"
#include "platform/automation.h"

namespace configurators {

// One conversion by Distiller, followed through its events. They arrive inside convert(), in the job's thread.
class Conversion
{
public:
    explicit Conversion(ZECore::JobRun &run);

    // Starts the application. False when it can't be reached.
    [[nodiscard]] bool open();

    // Converts the job and returns when Distiller has finished. Throws JobFailure when the call itself fails.
    void convert(const QString &output, const QString &settings);

    // What Distiller's events have told about the conversion.
    ZECore::ResultLevel level() const { return m_level; }
    QByteArray logText() const { return m_logText; }

private:
    void onEvent(const QString &event, const QVariantList &arguments);
    void onLogMessage(const QString &message);

    ZECore::JobRun &m_run;
    platform::DispatchPtr m_distiller;
    ZECore::ResultLevel m_level = ZECore::ResultLevel::Success;
    QByteArray m_logText;
};

// The ProgID under which installed-programs.ini records Distiller.
constexpr QLatin1StringView distillerProgId("PdfDistiller.PdfDistiller");

} // namespace configurators
