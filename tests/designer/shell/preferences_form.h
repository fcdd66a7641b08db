#pragma once

#include <QString>

class QDialog;
class QWidget;

// The open preferences dialog, used as a person does.
class PreferencesForm
{
public:
    // Waits until the dialog shows.
    PreferencesForm();

    QDialog &dialog() const { return *m_dialog; }

    // Goes to the group and the row of a preference, and returns the field of its cell.
    QWidget *open(const QString &key);

    void type(const QString &key, const QString &text);

    // Sets a value as that editor's dialog would.
    void enter(const QString &key, const QString &value, const QString &editor);

    // The text of the label "error" or "notice". Empty while it is hidden.
    QString line(const char *name) const;

    void accept();

private:
    QDialog *m_dialog = nullptr;
};
