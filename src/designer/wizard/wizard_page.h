#pragma once

#include "designer/wizard/flow_builder.h"

#include <QWidget>

class QVBoxLayout;

namespace Pictora {

struct FlowDraft // what the pages make of a flow at Finish, each one adding to those before it
{
    FlowBuilder builder{QString()};
    QList<ZECore::FlowObject> receivers;
    QMap<QString, ZECore::FlowObject> folders; // into which jobs are sorted, by name
};

// A page of the wizard: a heading, a sentence or two, and what is asked. Pages keep what was entered while the user goes to
// and fro; nothing is made before Finish.
class WizardPage : public QWidget
{
    Q_OBJECT

public:
    WizardPage(const QString &heading, const QString &explanation);

    virtual void initializePage() { m_wasSeen = true; } // each time it is reached with Next
    virtual QString summaryText() const { return {}; }
    virtual QString error() const { return {}; } // why nobody can go on from here
    virtual void applyToFlow(FlowDraft &) const {}

signals:
    void changed();

protected:
    QVBoxLayout *content() { return m_content; }
    bool wasSeen() const { return m_wasSeen; } // else it contributes what most people want

private:
    QVBoxLayout *m_content;
    bool m_wasSeen = false;
};

} // namespace Pictora
