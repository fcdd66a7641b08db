#pragma once

#include "corekit/xml/xml_node.h"

#include <QString>

#include <array>

namespace ZECore {

// A custom column of the files pane.
struct JobInfoPair
{
    QString editorType;
    QString expression;
};

// One job as the files pane shows it. The server fills it in for a JobsInfo request, and the designer reads it.
struct JobInfoRecord
{
    static constexpr size_t customColumns = 5;

    QString jobPath;
    QString jobPrefix;
    bool jobTicketIsValid = false;
    QString waitingSince;
    QString jobState;
    QString enteredState;
    QString submitPoint;
    QString submitted;
    QString userName;
    std::array<QString, customColumns> custom;

    XmlNode toXml() const;
    static JobInfoRecord fromXml(const XmlNode &node);
};

} // namespace ZECore
