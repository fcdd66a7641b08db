#pragma once

#include "corekit/variables/variable_manager.h"
#include "designer/editors/value_dialog.h"

class QComboBox;
class QPlainTextEdit;
class QTreeWidget;
class QVBoxLayout;

namespace GuiLib {

class ConditionRow;
class SampleValue;

class VariablesView : public QWidget // all variables by group, with a search
{
    Q_OBJECT

public:
    explicit VariablesView(QWidget *parent = nullptr);

signals:
    void chosen(const QString &variable); // as it stands in a text, with its required arguments

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void showVariables(const QStringList &terms);

    QTreeWidget *m_tree;
};

class VariablesTextDialog : public ValueDialog // a text in which variables stand
{
    Q_OBJECT

public:
    explicit VariablesTextDialog(const EditorRequest &request);
    QString value() const override;

private:
    void check();

    const QString m_name; // of the property
    const bool m_isOneLine;
    QPlainTextEdit *m_text;
    SampleValue *m_sample;
};

class VariablesConditionDialog : public ValueDialog // variable, comparison, value; and more of them
{
    Q_OBJECT

public:
    explicit VariablesConditionDialog(const EditorRequest &request);
    QString value() const override;

private:
    void add(const ZECore::ConditionTerm &term, int combination);
    void check();

    QVBoxLayout *m_rows;
    QComboBox *m_precedence;
    QList<ConditionRow *> m_terms;
    SampleValue *m_sample;
};

} // namespace GuiLib
