#pragma once

#include <QByteArray>
#include <QIODevice>
#include <QString>

#include <stop_token>

struct WebRequest
{
    QString url, user, password;
    QByteArrayList headers;
    QByteArray body;             // posted when not empty
    QIODevice *target = nullptr; // null: the answer comes back as body
    bool mayUseFtp = false;      // else only http and https
    int timeOut = 0;             // seconds; 0: as long as data comes
    std::stop_token stop;
};

struct WebAnswer
{
    int status = 0; // of http; 0 when no answer came
    QByteArray body;
    QString error; // empty: an answer came, whatever it says
    bool isSuccess() const { return error.isEmpty(); }
};

// Blocks its thread; ends soon when it has to stop. Reads no local files, whatever the address or a redirection says.
WebAnswer sendWebRequest(const WebRequest &request);
