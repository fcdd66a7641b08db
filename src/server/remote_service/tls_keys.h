#pragma once

#include <QString>

// Creates the folder with a new certificate authority ("cacert.pem", "cakey.pem"), the server's certificate and key
// ("server.pem"), and those for the clients ("client.pem", whose random password stands in "client-password.txt"). The keys of
// authority and server are encrypted with `keyPassword` unless that is empty. Only the owner can read the files. The folder
// appears complete or not at all.
[[nodiscard]] bool makeTlsKeys(const QString &folder, const QString &keyPassword);
