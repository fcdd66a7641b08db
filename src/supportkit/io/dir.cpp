/*
 * Lists, makes and removes folders for scripts. A ScriptDir holds just a path and reads the folder
 * anew at each entryList, while DirFunctions works on the path that it is given. Listing and
 * making ask KnownMounts about the path first or along the way.
 */
#include "supportkit/io/dir.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "platform/folder_handle.h"
#include "supportkit/environment/framework_environment.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// QDir would turn an empty path into ".", so that one bypasses it.
ScriptDir::ScriptDir(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path)
    : FrameworkObject(std::move(environment)), m_path(path.isEmpty() ? path : QDir(path).path())
{
}

std::unique_ptr<FrameworkObject> ScriptDir::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments)
{
    return arguments.size() == 1 ? std::make_unique<ScriptDir>(environment, arguments[0].toString()) : nullptr;
}

QStringList ScriptDir::entryList(const QString &pattern) const
{
    // Composed, since a name may come decomposed from another system.
    const auto composed = [](const QString &text) { return text.normalized(QString::NormalizationForm_C); };
    // The wildcard has to match the whole name: "*.pdf" takes "a.PDF" but not "a.pdf.bad".
    const auto wanted = QRegularExpression::fromWildcard(pattern.isEmpty() ? u"*"_s : composed(pattern), Qt::CaseInsensitive);
    const auto present = ZECore::allNamesIn(m_path, ZECore::Names::OfVisible);
    // The script would take the folder for an empty one, and perhaps end its job.
    if (!present || ZECore::KnownMounts::isUnmounted(m_path))
        environment()->throwException(u"Folder '%1' can't be read"_s.arg(m_path));
    // Control may come back from throwException, so a failed listing goes on as an empty one.
    QStringList names = present.value_or(QStringList());
    names.removeIf([&](const QString &name) {
        // Just the comparison uses the composed form. The names returned keep their own spelling,
        // by which the file system knows them.
        if (!wanted.match(composed(name)).hasMatch())
            return true;
        // A timer would send what can't be removed yet again at each tick.
        return ZECore::Leftovers::instance().contains(QDir::cleanPath(QDir(m_path).absoluteFilePath(name)));
    });
    return names;
}

bool DirFunctions::create(const QString &path) const
{
    // The order matters: no folder is made where canReceive says no.
    return ZECore::KnownMounts::canReceive(path) && platform::makeFolder(path).isOpen();
}

bool DirFunctions::remove(const QString &path) const
{
    // Also stops an empty path, which QDir would take for the working folder.
    if (!exists(path))
        return false;
    // A value is the final answer of the jobs, even when it is false. Only without one is the
    // folder removed here.
    const std::optional<bool> isRemoved = environment()->jobs().removeFile(path);
    return isRemoved ? *isRemoved : ZECore::FileHandler::remove(path);
}
