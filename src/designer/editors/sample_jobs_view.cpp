/*
 * Shows the sample jobs of a flow as a sortable table and gives out the chosen one. load() waits
 * for the owner's jobs, adds a row for each and restores the last choice, which makes jobChanged()
 * go out. Sorting moves the rows but not m_jobs, so each row carries its index in that list, and
 * job() and restoreSelection() go through it. load() adds rows and removes none, so call it once
 * for a view.
 */
#include "designer/editors/sample_jobs_view.h"

#include "corekit/files/job_name.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"

#include <QFileInfo>
#include <QHeaderView>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// The order has to match the header labels, the list of column widths and the texts of a row in
// addRow().
enum SampleColumn { SampleName, SampleSize, SampleType, SampleModified, SamplePrefix, SampleElement };

// The key leaves out the name of the view, which is what makes the choice common to all views.
const QString lastSampleKey = u"Workspace/SampleJobsView/LastSelection"_s;

} // namespace

SampleJobsView::SampleJobsView(const QString &name)
{
    setObjectName(u"sampleJobs"_s);
    setAccessibleName(tr("Sample jobs"));
    setRootIsDecorated(false);
    setUniformRowHeights(true);
    setFixedHeight(space(26));
    setHeaderLabels({tr("Name"), tr("Size"), tr("Type"), tr("Modified"), tr("Job prefix"), tr("Flow element")});
    setSortingEnabled(true);
    sortByColumn(SampleName, Qt::AscendingOrder);
    auto *columns = new FittedColumns(*header(), SampleName,
                                      {{.usualText = usualJob},
                                       {.usualText = usualSize()},
                                       {.usualText = usualType},
                                       {.usualText = usualTime()},
                                       {.usualText = usualPrefix},
                                       {.usualText = usualElement, .leastShare = 0.7}});
    columns->keep(u"SampleJobsView/"_s + name);
    // The path is stored rather than the index, since the same job may stand elsewhere in the next
    // list. Without a current row nothing is written, but the signal still goes out.
    connect(this, &QTreeWidget::currentItemChanged, this, [this] {
        if (const std::optional<SampleJob> chosen = job())
            writeDesignerSetting(lastSampleKey, chosen->path);
        emit jobChanged();
    });
}

QFuture<void> SampleJobsView::load(std::shared_ptr<IPropertyParent> owner)
{
    if (owner) {
        const auto jobs = co_await owner->sampleJobs();
        // A question that brings no answer counts as no jobs.
        m_jobs = jobs.value_or(QList<SampleJob>());
    }
    // With sorting on, rows would move while they are being filled. Turning it on again sorts them
    // once, and has to come before restoreSelection(), which falls back on the row that is then on
    // top.
    setSortingEnabled(false);
    for (int index = 0; index < m_jobs.size(); ++index)
        addRow(index);
    setSortingEnabled(true);
    // Without rows the current item never changes, so the signal has to be sent by hand. Otherwise
    // selecting a row sends it.
    if (m_jobs.isEmpty())
        emit jobChanged();
    else
        restoreSelection();
}

void SampleJobsView::addRow(int index)
{
    const SampleJob &job = m_jobs[index];
    const QFileInfo file(job.path);
    const QLocale locale;
    auto *row = new SortedRow(this, {ZECore::JobName::fileNameWithoutPrefix(file.fileName()), locale.formattedDataSize(job.size),
                                     job.isFolder ? tr("Folder") : file.suffix().toUpper(),
                                     locale.toString(job.modified, QLocale::ShortFormat), job.prefix, job.elementName});
    row->setData(SampleName, Qt::UserRole, index);
    row->setIcon(SampleName, icon(job.isFolder ? u"folder"_s : u"file"_s));
    row->setToolTip(SampleName, plainToolTip(job.path));
    // The raw size and time are kept beside the shown text as keys for sorting. As texts, "10 kB"
    // would come before "9 kB".
    row->setData(SampleSize, SortedRow::keyRole, job.size);
    row->setTextAlignment(SampleSize, Qt::AlignRight | Qt::AlignVCenter);
    row->setData(SampleModified, SortedRow::keyRole, job.modified);
}

std::optional<SampleJob> SampleJobsView::job() const
{
    if (!currentItem())
        return std::nullopt;
    // The index comes from the row's data and not from its position, which depends on the sorting.
    return m_jobs[currentItem()->data(SampleName, Qt::UserRole).toInt()];
}

void SampleJobsView::restoreSelection()
{
    const QString last = readDesignerSetting(lastSampleKey).toString();
    // Stays the choice when no job has the stored path, for instance because that job has left the
    // flow.
    QTreeWidgetItem *chosen = topLevelItem(0);
    for (int i = 0; i < topLevelItemCount(); ++i)
        if (m_jobs[topLevelItem(i)->data(SampleName, Qt::UserRole).toInt()].path == last)
            chosen = topLevelItem(i);
    setCurrentItem(chosen);
    scrollToItem(chosen);
}

} // namespace GuiLib
