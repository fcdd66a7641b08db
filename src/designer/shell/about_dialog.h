#pragma once

#include <QDialog>

namespace AboutLayer {

// Shows who we are, whose work is inside, and what to tell when asking for help. It deletes itself when it is closed.
class TobAboutDialog : public QDialog
{
    Q_OBJECT

public:
    explicit TobAboutDialog(QWidget *parent);

private:
    QWidget *makeAboutPage();
    QWidget *makeSupportPage();
    void showCopyrights();
};

} // namespace AboutLayer
