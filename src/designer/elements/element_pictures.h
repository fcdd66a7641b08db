#pragma once

#include <QIcon>

namespace Pictora {

QIcon elementPicture(const QString &type); // drawn by us, or the one that the server declared; never null
void setElementPicture(const QString &type, const QIcon &picture);

} // namespace Pictora
