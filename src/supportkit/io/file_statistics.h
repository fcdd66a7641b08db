#pragma once

#include "supportkit/base/framework_object.h"

#include <QMap>

// What can be said about a file from its content: FileType, ByteCount, NumberOfPages, PageWidth and PageHeight in points.
class FileStatistics : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getTags", "What is known about this file: FileType, ByteCount, NumberOfPages, and the PageWidth and PageHeight "
                           "of its first page in points.")
    Q_CLASSINFO("getString", "One of these as text; empty when it is not known.")
    Q_CLASSINFO("getNumber", "One of these as number; 0 when it is not known.")
public:
    FileStatistics(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path);

    // The constructor for scripts; it takes a path.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE QStringList getTags() const { return m_values.keys(); }
    Q_INVOKABLE QString getString(const QString &tag) const { return m_values.value(tag).toString(); }
    Q_INVOKABLE double getNumber(const QString &tag) const { return m_values.value(tag).toDouble(); }

private:
    QMap<QString, QVariant> m_values;
};
