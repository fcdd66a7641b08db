#pragma once

#include "designer/properties/property.h"

#include <QTreeWidget>

#include <optional>

namespace GuiLib {

// The jobs that wait in the flow, of which the user chooses one to see real values. All these views share the last choice.
class SampleJobsView : public QTreeWidget
{
    Q_OBJECT

public:
    // The layout of the header is kept under the name.
    explicit SampleJobsView(const QString &name);

    // Asks the owner, which may be null, for the jobs. jobChanged() follows, also when there are none.
    QFuture<void> load(std::shared_ptr<IPropertyParent> owner);

    bool isEmpty() const { return m_jobs.isEmpty(); }
    std::optional<SampleJob> job() const;

    // Chooses the job that was chosen last in any of these views, or else the first one.
    void restoreSelection();

signals:
    void jobChanged();

private:
    void addRow(int index);

    QList<SampleJob> m_jobs;
};

} // namespace GuiLib
