#pragma once

#include <QDialog>

class QLabel;
class QTreeWidget;

namespace Pictora {

// What keeps the server from stopping: elements that work, by flow, or that it hangs. What the buttons do is up to the owner.
class ForceQuitDialog : public QDialog
{
    Q_OBJECT

public:
    explicit ForceQuitDialog(QWidget *parent = nullptr);
    ~ForceQuitDialog() override;

    // Takes the busy elements from the server's status. Empty means that the server no longer answers.
    void setXml(const QString &xml);

signals:
    void forceQuit();

private:
    QLabel *m_reason;
    QTreeWidget *m_elements;
    std::optional<QString> m_xml;
};

} // namespace Pictora
