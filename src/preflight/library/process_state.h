#pragma once

#include "preflight/library/colour_settings.h"
#include "preflight/library/mutators.h"

namespace preflight {

// One command "Process" and the library's handles that it leaves, through which its report can be questioned. The handles are
// released with this object. The first library call that fails throws CommandError.
class ProcessState
{
public:
    ProcessState(CvlLibrary &library, Parameters &parameters, const IccProfiles &profiles);
    ~ProcessState();
    Q_DISABLE_COPY(ProcessState)

    // Preflights the input, and saves the output and the reports.
    void run(Mutators &mutators);

    void writeStatistics(LineProtocol &protocol);

    // `function` is "GetError", "GetWarning" or "GetFix".
    void writeMessages(const char *function, LineProtocol &protocol);

private:
    void configure(Mutators &mutators);
    void addMutator(Mutators &mutators, MutatorKind kind, const Reference &reference);
    void configureVarnet();
    void configureColours();
    QString reportTemplate() const;
    void savePdf();
    void saveReport(const char *function, const QString &path);
    cvl::Int writeMessage(const char *function, cvl::Int index, LineProtocol &protocol);
    void requireReport() const;
    void setNumber(cvl::Setting setting, cvl::Int value);
    void setText(cvl::Setting setting, const QString &text);
    void setPath(cvl::Setting setting, const QString &path, cvl::PathStyle style);

    CvlLibrary &m_library;
    Parameters &m_parameters;
    ColourSettings m_imageColours;
    ColourSettings m_otherColours;
    cvl::Handle m_configuration = 0;
    cvl::Handle m_document = 0;
    cvl::Handle m_report = 0;
};

} // namespace preflight
