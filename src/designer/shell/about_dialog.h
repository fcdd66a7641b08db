#pragma once

#include <QDialog>

namespace Pictora {

// Shows who we are, whose work is inside, and what to tell when asking for help.
class AboutDialog : public QDialog
{
    Q_OBJECT

public:
    explicit AboutDialog(QWidget *parent);

private:
    QWidget *makeAboutPage();
    QWidget *makeSupportPage();
};

} // namespace Pictora
