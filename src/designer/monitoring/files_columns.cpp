/*
 * Describes the columns of the files pane and reads the matching fields out of job records. A
 * fixed table holds titles and helps, the settings hold what users gave the custom columns, and
 * the object keeps a copy of those in two lists. The constructor fills the lists, and the setters
 * change list and setting together. A column number is the index into the table, and with an
 * offset also into the lists and the job's fields, so the enum, the table and the field list must
 * stay in step.
 */
#include "designer/monitoring/files_columns.h"

#include "corekit/base/time_text.h"
#include "designer/widgets/designer_settings.h"

using namespace Qt::StringLiterals;
using ZECore::JobInfoPair, ZECore::JobInfoRecord;

namespace Pictora {

namespace {

// Marked for translation once and shared by the custom columns. It is translated when help() is
// called, not here.
const char customColumnHelp[] =
    QT_TRANSLATE_NOOP("Pictora::FilesModel", "A user-configurable value calculated through variables or a script expression");

// In the order of FilesColumns::Column.
const struct
{
    // Serves as the visible title after translation and, untranslated, as part of the settings
    // keys. Another wording would therefore lose what users have stored for the column.
    const char *title;
    const char *help;
} fileColumns[FilesColumns::columns] = {
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Name"),
     QT_TRANSLATE_NOOP(
         "Pictora::FilesModel",
         "Name of the file or folder represented by the row\nFor a job file or folder the unique name prefix is removed")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Size"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The file size in bytes for job files and regular files")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Type"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The file type or 'folder' as retrieved from the operating system")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Modified"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The date/time the folder or file was last modified")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Job prefix"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The unique name prefix for job files and job folders; blank otherwise\nThis field "
                                              "is shown in red if there is no corresponding valid job ticket")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Waiting since"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The date/time the job arrived in this backing folder")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "State"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the state currently attached to the job, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Entered state"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel",
                       "The date/time the job entered the state currently attached to it, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Submit point"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the submit point through which the job was submitted,\nor blank if it "
                                              "wasn't submitted through a submit point")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Submitted"),
     QT_TRANSLATE_NOOP(
         "Pictora::FilesModel",
         "The date/time the job was submitted through a submit point,\nor blank if it wasn't submitted through a submit point")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "User name"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the user associated with the job, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 1"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 2"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 3"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 4"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 5"), customColumnHelp},
};

QString customValueKey(int column, const QString &part)
{
    // For column 11 and the part "Editor" this gives "FilesPane/CustomColumnValues/Custom
    // 1/Editor".
    return u"FilesPane/CustomColumnValues/%1/%2"_s.arg(FilesColumns::id(column), part);
}

QString customTitleKey(int column)
{
    return u"FilesPane/CustomHeaderNames/"_s + FilesColumns::id(column);
}

} // namespace

FilesColumns::FilesColumns()
{
    // Appending in column order puts column 11 at index 0 and column 15 at index 4, which the
    // accessors rely on when they subtract FirstCustom.
    for (int column = FirstCustom; column < columns; ++column) {
        m_values.append({GuiLib::readDesignerSetting(customValueKey(column, u"Editor"_s)).toString(),
                         GuiLib::readDesignerSetting(customValueKey(column, u"Expression"_s)).toString()});
        m_titles << GuiLib::readDesignerSetting(customTitleKey(column)).toString();
    }
}

QString FilesColumns::id(int column)
{
    return QLatin1String(fileColumns[column].title);
}

QString FilesColumns::help(int column)
{
    return tr(fileColumns[column].help);
}

QString FilesColumns::title(int column) const
{
    // The test keeps fixed columns away from customTitle(), where they would give a negative
    // index.
    const QString own = column >= FirstCustom ? customTitle(column) : QString();
    return own.isEmpty() ? tr(fileColumns[column].title) : own;
}

void FilesColumns::setCustomTitle(int column, const QString &title)
{
    // The column must be a custom one. An empty title is stored as well, and title() then falls
    // back to the table.
    m_titles[column - FirstCustom] = title;
    GuiLib::writeDesignerSetting(customTitleKey(column), title);
}

void FilesColumns::setCustomValue(int column, const JobInfoPair &value)
{
    m_values[column - FirstCustom] = value;
    // The pair is kept under two keys, which the constructor reads back as one value.
    GuiLib::writeDesignerSetting(customValueKey(column, u"Editor"_s), value.editorType);
    GuiLib::writeDesignerSetting(customValueKey(column, u"Expression"_s), value.expression);
}

QString FilesColumns::jobField(const JobInfoRecord &job, int column)
{
    // Follows the enum from WaitingSince to UserName, so EnteredState, 7 - 5, finds index 2. A
    // column inserted between them needs its field at the same place.
    constexpr QString JobInfoRecord::*fields[] = {&JobInfoRecord::waitingSince, &JobInfoRecord::jobState,
                                                  &JobInfoRecord::enteredState, &JobInfoRecord::submitPoint,
                                                  &JobInfoRecord::submitted,    &JobInfoRecord::userName};
    // Columns before WaitingSince have no field here and must not be passed, since their index
    // would be negative. Custom column 12 reads custom[1].
    return column < FirstCustom ? job.*fields[column - WaitingSince] : job.custom[column - FirstCustom];
}

QDateTime FilesColumns::jobTime(const JobInfoRecord &job, int column)
{
    // Just these three hold ticket times. Other fields are not tried as a time, so a custom text
    // that looks like a date stays a text.
    const bool isTime = column == WaitingSince || column == EnteredState || column == Submitted;
    return isTime ? ZECore::fromTicketTime(jobField(job, column)) : QDateTime();
}

} // namespace Pictora
