#pragma once

#include <QIcon>

namespace Pictora {

// Our own picture for the type, or the one that the server declared. Never null.
QIcon elementPicture(const QString &type);

void setElementPicture(const QString &type, const QIcon &picture);

} // namespace Pictora
