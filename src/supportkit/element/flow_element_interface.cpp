/*
 * Supplies an element's icon and declaration by reading the files that its virtual getters name; a
 * file that can't be opened gives empty content.
 */
#include "supportkit/element/flow_element_interface.h"

#include <QFile>

namespace {

QByteArray contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

} // namespace

QByteArray FlowElementBase::getFlowElementIconByteArray()
{
    return contentOf(getFlowElementIconFile());
}

QString FlowElementBase::getFlowElementDeclaration()
{
    return QString::fromUtf8(contentOf(getDeclarationName()));
}
