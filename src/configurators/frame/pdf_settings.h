#pragma once

#include <QString>
#include <QStringList>

// The installed PDF settings, also called presets: ".joboptions" files in "Adobe/Adobe PDF/Settings" below the user's and the
// machine's data folder. A value may name them with or without that ending, and with or without square brackets. The folders
// are read at each call, by any thread.
namespace configurators::pdf_settings {

enum class Place { User, Machine };

// The names in one folder, sorted.
QStringList namesIn(Place place);

// The value without brackets and ending.
QString bareName(const QString &value);

// The installed file. Empty when there is none, or when the value is no plain name.
QString find(const QString &value);

// Copies the installed file into the folder and tells the copy's path in `file`.
bool exportTo(const QString &value, const QString &folder, QString &file);

// Installs a copy of the file in the machine's folder. Settings of that name that are there already are left alone: false.
bool install(const QString &value, const QString &file);

} // namespace configurators::pdf_settings

namespace configurators {

// An element whose library entries are PDF settings: flows take them along when they are exported.
template<class Base>
class WithPdfSettings : public Base
{
public:
    using Base::Base;

    bool exportProperty(QString &value, const QString &folder, QString &file, bool &isPlainFile) override
    {
        isPlainFile = false;
        return pdf_settings::exportTo(value, folder, file);
    }

    bool importProperty(const QString &value, const QString &file) override { return pdf_settings::install(value, file); }
};

} // namespace configurators
