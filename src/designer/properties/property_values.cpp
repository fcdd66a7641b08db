#include "designer/properties/property_values.h"

#include <QStringList>

using namespace Qt::StringLiterals;

namespace GuiLib {

bool isSecret(const QString &tag, const QString &type, const QString &editors)
{
    const QStringList ids = editors.split(u';');
    return type == "password"_L1 || type == "accountlist"_L1 || ids.contains("passwdef"_L1) || ids.contains("accountsdef"_L1) ||
           ids.contains("hidden"_L1) || tag.endsWith("Password"_L1);
}

} // namespace GuiLib
