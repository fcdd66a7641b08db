/*
 * Converts texts between QString and the UTF-8 strings of the wire, sanitizing what goes out and
 * joining surrogates in what comes in.
 */
#include "server/requests/server_parts.h"

#include "corekit/text/name_text.h"
#include "services/wire_text.h"

std::string toWire(const QString &text)
{
    return ZECore::toSanitizedUtf8(text).toStdString();
}

QString fromWire(const std::string &text)
{
    return QString::fromStdString(joinSurrogates(text));
}
