#pragma once

#include <QByteArray>
#include <QFileDevice>
#include <QString>

#include <stop_token>

struct WebRequest
{
    QString url;
    QString user;
    QString password;
    QByteArrayList headers;

    // A request with a body is posted.
    QByteArray body;

    // Receives the answer. Without a target the answer comes back in WebAnswer::body.
    QFileDevice *target = nullptr;

    // Without this only http and https are allowed.
    bool mayUseFtp = false;

    std::stop_token stop;
};

struct WebAnswer
{
    // The HTTP status; 0 when no answer came.
    int status = 0;

    QByteArray body;

    // Empty when an answer came, whatever its status.
    QString error;

    bool isSuccess() const { return error.isEmpty(); }
};

// Blocks its thread as long as data keeps coming, and ends soon when it has to stop. Reads no local files, whatever the address
// or a redirection says.
WebAnswer sendWebRequest(const WebRequest &request);

// The URL as a log may show it.
QString withoutPassword(const QString &url);
