#pragma once

#include <QDialog>

class QTreeWidget;

namespace Pictora {

// Which elements keep the server from stopping, by flow. What the button does is up to the owner.
class ForceQuitDialog : public QDialog
{
    Q_OBJECT

public:
    explicit ForceQuitDialog(QWidget *parent = nullptr);
    ~ForceQuitDialog() override;

    void setXml(const QString &xml); // as the server's status tells it

signals:
    void forceQuit();

private:
    QTreeWidget *m_elements;
    QString m_xml;
};

} // namespace Pictora
