#pragma once

#include <QDateTime>
#include <QString>

// Creates the folder with a new certificate authority ("cacert.pem", "cakey.pem"), the server's certificate and key
// ("server.pem"), and those for the clients ("client.pem", whose random password stands in "client-password.txt"). Only the owner
// can read the files. The folder appears complete or not at all.
[[nodiscard]] bool makeTlsKeys(const QString &folder);

enum class Renewal { NotNeeded, Done, Failed };

// Makes a new certificate for the server when that from makeTlsKeys() lacks a name or address that the machine has now, or one
// that stands in "names.txt". It comes from the same authority, so clients need nothing new. The keys of earlier installations
// may have a password. It asks the DNS, which can take long.
[[nodiscard]] Renewal renewOwnCertificate(const QString &folder, const QString &keyPassword);

// When the first of the certificates in the file expires. Invalid when it holds none.
QDateTime firstExpiryIn(const QString &file);

// True when the key in the file is encrypted, and not with this password.
bool isKeyLocked(const QString &file, const QString &password);
