#pragma once

#include <QString>

// Databases as the server keeps them; the path.
QString makeExampleLog(const QString &folder);
QString makeExampleUsers(const QString &folder);
