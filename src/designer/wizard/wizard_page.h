#pragma once

#include "designer/wizard/flow_builder.h"

#include <QWidget>

class QVBoxLayout;

namespace Pictora {

// What the pages make of a flow at Finish, each one adding to those before it.
struct FlowDraft
{
    FlowBuilder builder{QString()};
    QList<ZECore::FlowObject> receivers;

    // The folders into which jobs are sorted, by their names.
    QMap<QString, ZECore::FlowObject> folders;
};

// A page of the wizard: a heading, a sentence or two, and what is asked. Pages keep what was entered while the user goes to
// and fro; nothing is made before Finish.
class WizardPage : public QWidget
{
    Q_OBJECT

public:
    WizardPage(const QString &heading, const QString &explanation);

    // Is called each time the page is reached with Next.
    virtual void initializePage() { m_wasSeen = true; }

    virtual QString summaryText() const { return {}; }

    // Why the flow cannot be made with what this page holds. Empty when it can.
    virtual QString error() const { return {}; }

    virtual void applyToFlow(FlowDraft &) const {}

signals:
    void changed();

protected:
    QVBoxLayout *content() { return m_content; }

    // A page that was not seen contributes what most people want.
    bool wasSeen() const { return m_wasSeen; }

private:
    QVBoxLayout *m_content;
    bool m_wasSeen = false;
};

// A tool tip with a bold title.
QString fieldHelp(const QString &title, const QString &text);

} // namespace Pictora
