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

    QLatin1StringView name, purpose;      // what scripts write; one sentence of the reference
    const QMetaObject *members;           // Q_INVOKABLE functions, help in Q_CLASSINFO("getPath", "…")
    Create create = nullptr;              // null: no `new`. It answers null when the arguments don't fit
    QLatin1StringView arguments;          // of `new`, for the reference
    MakeStatics makeStatics = nullptr;    // null: no functions of the class itself
    const QMetaObject *statics = nullptr; // those functions
};

std::span<const ScriptClass> scriptClasses();            // the one table: constructors, static functions, reference
const ScriptClass *findScriptClass(const QString &name); // letter case ignored
QStringList scriptFunctions(const QMetaObject &members, const QMetaObject &base); // by name, without those of `base`
void writeScriptReference(QIODevice &markdown);
