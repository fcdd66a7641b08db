#pragma once

#include <QDialog>

namespace AboutLayer {

// Shows who we are, whose work is inside, and what to tell when asking for help. It deletes itself when it is closed.
class TobAboutDialog : public QDialog
{
    Q_OBJECT

public:
    enum StartPage { About = 0, SupportInfo = 2 };

    explicit TobAboutDialog(QWidget *parent, int startPage = About);

private:
    QWidget *makeAboutPage();
    QWidget *makeSupportPage();
    void showCopyrights();
};

} // namespace AboutLayer
