#pragma once

#include <QString>
#include <QVariantList>

#include <stop_token>

namespace ZECore {

struct VBScriptHelper
{
    // Runs a whole script and then the function that the signature "Execute(const QVariant&)" names. Its answer as text;
    // empty after any failure, which `problem` then describes.
    static QString runVBScript(const QString &script, const QString &signature, const QVariantList &arguments,
                               std::stop_token stop = {}, QString *problem = nullptr);
};

} // namespace ZECore
