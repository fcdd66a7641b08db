#pragma once

#include "corekit/metadata/metadata_manager.h"

#include <QWidget>

class QButtonGroup;
class QListWidget;
class QRadioButton;

namespace GuiLib {

// A place in the metadata of a job, as the arguments of a Metadata variable name it.
struct LocationPath
{
    // Both are empty for the embedded dataset.
    QString dataset;
    QString model;

    QString path;

    // The name of the variable: "Text", "TextIndexed", "Boolean", "Integer", "Rational" or "Date".
    QString dataType;
};

// The three choices of the location path dialog: the dataset, the syntax of the path, and the type of the result.
class LocationControls : public QWidget
{
    Q_OBJECT

public:
    enum Syntax { XmpPath, XmlPath, JdfPath, XPathExpression };

    explicit LocationControls(const LocationPath &initial);

    // Offers the datasets of another job, and keeps to the dataset of the same name where it has one. Emits sourceChanged().
    void setDatasets(const QList<ZECore::JobDataset> &datasets);

    // The embedded dataset has neither name nor model. Without a body, the job has none.
    ZECore::JobDataset dataset() const;

    Syntax syntax() const;
    void setSyntax(Syntax syntax);
    QString syntaxName() const;

    // Such as "XML data tree". Empty for an expression, which is shown in the text of the dataset.
    QString treeName() const;

    // Never changes which type is checked.
    void enableDataTypes(const QStringList &types);

    // Empty when the checked type is not enabled.
    QString dataType() const;

signals:
    // Another dataset or syntax is chosen.
    void sourceChanged();

    void dataTypeChanged();

private:
    QLayout *makeDatasetChoice();
    QLayout *makeSyntaxChoice();
    QLayout *makeTypeChoice(const QString &checked);

    // Chooses an external dataset by its row, or the embedded one by a negative row.
    void chooseDataset(int row);

    int firstUsableRow() const;

    QRadioButton *m_embedded;
    QRadioButton *m_external;
    QListWidget *m_list;
    QButtonGroup *m_syntaxes;
    QButtonGroup *m_types;
    ZECore::JobDataset m_embeddedDataset;
    QList<ZECore::JobDataset> m_externalDatasets;
    QString m_wantedDataset;
};

} // namespace GuiLib
