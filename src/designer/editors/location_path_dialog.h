#pragma once

#include "designer/editors/dataset_model.h"
#include "designer/editors/location_controls.h"
#include "designer/properties/property.h"
#include "designer/widgets/dialogs.h"

class QLabel;
class QLineEdit;
class QStackedWidget;
class QStringListModel;
class QTreeView;

namespace GuiLib {

class PaneFrame;
class SampleJobsView;
class SampleValue;
class XPathView;

// Builds the location of one value in the metadata of a sample job, by picking in a tree or by typing. OK is on only while the
// path selects a single node, or computes a value, that suits the chosen result type.
class LocationPathDialog : public DialogFrame
{
    Q_OBJECT

public:
    // The owner, which may be null, has the sample jobs.
    LocationPathDialog(std::shared_ptr<IPropertyParent> owner, const LocationPath &initial, QWidget *parent);
    ~LocationPathDialog() override;

    LocationPath location() const;

    // The path is checked first when it has just been typed.
    void accept() override;

private:
    void makePathLine(const QString &path);
    void offerExpressions();
    void showTitles();
    QFuture<void> loadJob();
    QFuture<void> showDataset();
    void setModel(std::shared_ptr<DatasetModel> model, const QByteArray &bytes);
    void showTrouble(const QString &message);
    void pick(const QModelIndex &index);
    QFuture<void> evaluate();
    void follow(const DatasetModel::Selection &selection);
    void judge(const DatasetModel::Selection &selection);
    void showVerdict();
    QFuture<void> acceptJudged();

    const std::shared_ptr<IPropertyParent> m_owner;
    SampleJobsView *m_jobs;
    LocationControls *m_controls;
    QLineEdit *m_path;
    QLabel *m_pathTitle;
    QAction *m_expressions;
    QStringListModel *m_completions;
    SampleValue *m_value;
    QTreeView *m_tree;
    QLabel *m_treeTitle;
    XPathView *m_text;
    QStackedWidget *m_views;
    PaneFrame *m_frame;
    QTimer *m_pause;
    std::shared_ptr<DatasetModel> m_model;

    struct ParsedDataset
    {
        QString name;

        // Nothing when it can't be parsed.
        std::optional<ZECore::SDocument> document;
    };

    // Of the job in hand. Another syntax shows the same document.
    std::optional<ParsedDataset> m_parsed;

    struct Verdict
    {
        QString path;

        // What is wrong with it, whatever the result type. Empty when it selects a value.
        QString trouble;
    };

    // About the path that was evaluated last in the dataset shown, if there is one.
    std::optional<Verdict> m_verdict;

    // Counts the loads. The answer to an earlier one is dropped.
    int m_turn = 0;

    bool m_isFirstDataset = true;
    bool m_isFollowingPath = false;
};

} // namespace GuiLib
