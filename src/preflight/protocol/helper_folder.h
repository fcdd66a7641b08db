#pragma once

#include <QString>

namespace preflight {

// A helper's folder "<name>_<process id>" in the temporary folder, which the element makes for each helper and removes when that
// was killed. Otherwise it goes with this object.
class HelperFolder
{
public:
    explicit HelperFolder(const QString &name);
    ~HelperFolder();
    Q_DISABLE_COPY(HelperFolder)

    // Makes the folder, closed to everybody else. Anybody can foresee its name, so what stands there already is used only when
    // it is a real folder of this user. Throws CommandError otherwise.
    void make();

    // Removes the folder with its contents, if it is ours.
    void remove();

    const QString &path() const { return m_path; }

private:
    const QString m_path;
    bool m_isOurs = false;
};

} // namespace preflight
