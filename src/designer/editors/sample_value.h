#pragma once

#include "designer/properties/property.h"

#include <QWidget>

class QComboBox;
class QLabel;
class QTimer;

namespace GuiLib {

// What a text or condition with variables gives for a job that waits in the flow. Hidden while there is none.
class SampleValue : public QWidget
{
    Q_OBJECT

public:
    SampleValue(std::shared_ptr<IPropertyParent> owner, const QString &propertyName, bool isCondition);

    void setText(const QString &text); // asked 200 ms after the last one; never two questions at once

private:
    QFuture<void> findJobs();
    QFuture<void> ask();

    const std::shared_ptr<IPropertyParent> m_owner;
    const QString m_propertyName;
    const bool m_isCondition;
    QList<SampleJob> m_jobs;
    QComboBox *m_choice;
    QLabel *m_value;
    QTimer *m_pause;
    QString m_text;
    bool m_isAsking = false;
};

} // namespace GuiLib
