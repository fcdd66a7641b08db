#pragma once

#include "designer/wizard/flow_builder.h"

#include <QDialog>

namespace Pictora {

class FlowWizard : public QDialog // "Create new flow"
{
public:
    explicit FlowWizard(QWidget *parent);
    std::shared_ptr<ZECore::Flow> flow() const; // null: import the samples instead, if any
    QStringList sampleFiles() const;
};

class WizardPage : public QWidget
{
public:
    virtual void initializePage(), leavePage();
    virtual QString summaryText() const;
    virtual void applyToFlow(FlowBuilder &builder) const; // in page order, at Finish only
};

} // namespace Pictora

using Pictora::FlowWizard;
