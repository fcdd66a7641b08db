#pragma once

#include <QLatin1StringView>
#include <QMetaObject>
#include <QVariant>

#include <memory>
#include <span>

class BaseFrameworkEnvironment;
class FrameworkObject;
class QIODevice;

// One class as scripts see it.
struct ScriptClass
{
    using Call = std::shared_ptr<BaseFrameworkEnvironment>;
    using Create = std::unique_ptr<FrameworkObject> (*)(const Call &, const QVariantList &arguments);
    using MakeStatics = std::unique_ptr<FrameworkObject> (*)(const Call &);

    // The name that scripts write, and one sentence about the class for the reference.
    QLatin1StringView name;
    QLatin1StringView purpose;

    // Its Q_INVOKABLE functions are the script's; a Q_CLASSINFO of the same name holds the help for each.
    const QMetaObject *members;

    // Null for a class that scripts cannot construct. Returns null when the arguments do not fit.
    Create create = nullptr;

    // The constructor's arguments, for the reference.
    QLatin1StringView arguments;

    // Null for a class without static functions.
    MakeStatics makeStatics = nullptr;

    // Describes the static functions.
    const QMetaObject *statics = nullptr;
};

// The one table from which constructors, static functions and the reference are made.
std::span<const ScriptClass> scriptClasses();

// Ignores letter case; null for an unknown name.
const ScriptClass *findScriptClass(const QString &name);

// The names of the functions of `members` that `base` does not have.
QStringList scriptFunctions(const QMetaObject &members, const QMetaObject &base);

void writeScriptReference(QIODevice &markdown);
