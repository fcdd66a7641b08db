#pragma once

#include "corekit/xml/xml_node.h"

#include <QString>

#include <array>

namespace ZECore {

struct JobInfoPair // a custom column
{
    QString editorType, expression;
};

// One job as the files pane shows it (request 54): the server fills it, the designer reads it.
struct JobInfoRecord
{
    QString jobPath, jobPrefix;
    bool jobTicketIsValid = false;
    QString waitingSince, jobState, enteredState, submitPoint, submitted, userName;
    std::array<QString, 5> custom;
    XmlNode toXml() const;
    static JobInfoRecord fromXml(const XmlNode &);
};

} // namespace ZECore
