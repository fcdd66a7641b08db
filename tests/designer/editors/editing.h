/*
 * Opens a property editor, hands its dialog to the test and gives back the value after OK. The
 * editor runs as a future, so the test can work on the dialog before pressOk ends it.
 */
#pragma once

#include "designer/editors/property_editor.h"
#include "designer/editors/sample_datasets.h"
#include "designer/user_input.h"

// An editor that is open on a value.
class Editing
{
public:
    explicit Editing(const char *editor, const QString &value = {},
                     std::shared_ptr<GuiLib::IPropertyParent> owner = std::make_shared<SampleOwner>())
        : Editing({.editorId = QLatin1String(editor),
                   .value = value,
                   .currentEditor = QLatin1String(editor),
                   .tag = QStringLiteral("Field"),
                   .owner = owner})
    {
    }
    // Members are initialised in the order they are declared: the editor must be running on
    // m_parent before frontDialog() can find its dialog.
    explicit Editing(const GuiLib::EditorRequest &request)
        : m_edited(GuiLib::runPropertyEditor(m_parent, request)), m_dialog(user::frontDialog())
    {
    }

    QDialog &operator*() const { return *m_dialog; }
    QString error() const { return user::textOf(*m_dialog, "error"); }

    GuiLib::EditedValue pressOk()
    {
        // accept() would close the dialog even with OK turned off, so this throws, with the error
        // shown as the reason.
        if (!user::canPressOk(*m_dialog))
            throw std::runtime_error("OK is off: " + error().toStdString());
        m_dialog->accept();
        EXPECT_TRUE(waitFor([this] { return m_edited.isFinished(); }));
        return m_edited.result();
    }

private:
    QWidget m_parent;
    QFuture<GuiLib::EditedValue> m_edited;
    QDialog *m_dialog;
};
