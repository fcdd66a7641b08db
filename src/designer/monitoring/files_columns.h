#pragma once

#include "corekit/requests/job_info_record.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QStringList>

namespace Pictora {

// The columns of the files pane. Users give the custom ones a title and a value, which the settings keep.
class FilesColumns
{
    // Language packs know the titles under this name.
    Q_DECLARE_TR_FUNCTIONS(Pictora::FilesModel)

public:
    enum Column {
        Name,
        Size,
        Type,
        Modified,
        Prefix,
        WaitingSince,
        State,
        EnteredState,
        SubmitPoint,
        Submitted,
        UserName,
        FirstCustom
    };
    static constexpr int customColumns = 5;
    static constexpr int columns = FirstCustom + customColumns;

    FilesColumns();

    // The untranslated title, under which the settings keep what belongs to the column.
    static QString id(int column);

    static QString help(int column);
    QString title(int column) const;

    // Empty while the column has its usual title, which an empty one also brings back.
    QString customTitle(int column) const { return m_titles[column - FirstCustom]; }
    void setCustomTitle(int column, const QString &title);

    ZECore::JobInfoPair customValue(int column) const { return m_values[column - FirstCustom]; }
    void setCustomValue(int column, const ZECore::JobInfoPair &value);

    // One for each custom column.
    const QList<ZECore::JobInfoPair> &customValues() const { return m_values; }

    // What a column from WaitingSince on says about the job, as the server has sent it.
    static QString jobField(const ZECore::JobInfoRecord &job, int column);

    // The same as a time. Invalid for a column that holds none.
    static QDateTime jobTime(const ZECore::JobInfoRecord &job, int column);

private:
    QStringList m_titles;
    QList<ZECore::JobInfoPair> m_values;
};

} // namespace Pictora
