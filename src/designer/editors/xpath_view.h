#pragma once

#include "designer/widgets/await.h"

#include <QModelIndex>
#include <QWidget>

#include <functional>

class QCheckBox;
class QLabel;
class QPlainTextEdit;
class QSyntaxHighlighter;
class QToolButton;

namespace GuiLib {

class DatasetModel;

// The text of an XML dataset with the selected node marked, and buttons to step through that node's siblings. Of a long text
// it shows the part around the mark.
class XPathView : public QWidget
{
    Q_OBJECT

public:
    XPathView();

    // The model is that of the bytes, and must outlive its use here. Null shows nothing.
    void setDataset(const DatasetModel *model, const QByteArray &bytes);

    // Marks the node of the row. An invalid index marks nothing.
    void selectNode(const QModelIndex &index);

    QModelIndex selectedNode() const { return m_current; }

signals:
    // The user has stepped to a sibling.
    void nodeChosen(const QModelIndex &index);

private:
    // The rows among which the current one steps: attributes among attributes, elements among elements.
    struct Siblings
    {
        int first = 0;
        int last = -1;
    };

    QToolButton *makeStepButton(const QString &name, const QString &text, const QString &toolTip, std::function<int()> target);
    QCheckBox *makeOption(const QString &text, const QString &settingsKey);
    QFuture<void> loadText();
    void showText();
    void showPosition();

    const DatasetModel *m_model = nullptr;
    QByteArray m_bytes;
    QString m_text;
    bool m_isLoading = false;

    // Counts the loads. The answer to an earlier one is dropped.
    int m_turn = 0;

    QModelIndex m_current;
    Siblings m_siblings;
    QList<QToolButton *> m_backButtons;
    QList<QToolButton *> m_forwardButtons;
    QLabel *m_position;
    QCheckBox *m_autoIndent;
    QCheckBox *m_colorCode;
    QPlainTextEdit *m_edit;
    QSyntaxHighlighter *m_highlighter;
};

} // namespace GuiLib
