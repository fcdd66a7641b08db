#pragma once

#include "designer/widgets/dialogs.h"

class QTreeWidget;

namespace Pictora {

// What keeps the server from ending: elements by flow, with module and job.
class ForceQuitDialog : public QDialog
{
    Q_OBJECT

public:
    explicit ForceQuitDialog(QWidget *parent);

    void setXml(const QString &busyElements);

signals:
    void forceQuit();

private:
    QTreeWidget *m_elements;
    QString m_xml;
};

} // namespace Pictora
