#pragma once

#include <QDialog>

namespace Pictora {

class AboutDialog : public QDialog // who we are, whose work is inside, and what to tell when asking for help
{
    Q_OBJECT

public:
    explicit AboutDialog(QWidget *parent);

private:
    QWidget *makeAboutPage();
    QWidget *makeSupportPage();
};

} // namespace Pictora
