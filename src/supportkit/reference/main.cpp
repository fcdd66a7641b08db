// Writes docs/script-reference.md, when what scripts can use has changed.
#include "supportkit/engine/class_table.h"

#include <QBuffer>
#include <QFile>
#include <QSaveFile>

int main(int argc, char **argv)
{
    if (argc != 2)
        return 2;
    const QString path = QFile::decodeName(argv[1]);
    // The page is built in memory first, so that an unchanged file is left alone and keeps its
    // modification time.
    QBuffer page;
    page.open(QIODevice::WriteOnly);
    writeScriptReference(page);
    QFile present(path);
    if (present.open(QIODevice::ReadOnly) && present.readAll() == page.data())
        return 0;
    QSaveFile file(path);
    // QSaveFile replaces the old page only in commit, so a failed write leaves it whole.
    return file.open(QIODevice::WriteOnly) && file.write(page.data()) == page.size() && file.flush() && file.commit() ? 0 : 1;
}
