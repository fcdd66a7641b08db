#include "supportkit/network/web_request.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/path_text.h"

#include <QRegularExpression>

#include <curl/curl.h>

#include <array>
#include <memory>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

constexpr qint64 largestBody = 256 * 1024 * 1024;
constexpr long mostRedirections = 10;

// A transfer is given up after so many seconds without data.
constexpr long silenceTimeout = 60;

constexpr char signsOfAddresses[] = ":/?#[]@!$&'()*+,;=";

struct Transfer
{
    const WebRequest &request;
    WebAnswer &answer;

    // On the disk of the target.
    DiskRoom room;
};

// libcurl would only say that the data could not be written. It ends the transfer when nothing is taken.
size_t refuseData(Transfer &transfer, const QString &reason)
{
    transfer.answer.error = reason;
    return 0;
}

size_t takeData(char *data, size_t size, size_t count, void *context)
{
    auto &transfer = *static_cast<Transfer *>(context);
    const qint64 length = qint64(size * count);
    QFileDevice *const target = transfer.request.target;
    if (target && !transfer.room.take(length))
        return refuseData(transfer, u"There is not enough free disk space"_s);
    if (target && target->write(data, length) != length)
        return refuseData(transfer, target->errorString());
    if (!target && transfer.answer.body.size() + length > largestBody)
        return refuseData(transfer, u"The answer is too large"_s);
    if (!target)
        transfer.answer.body.append(data, length);
    return size_t(length);
}

int shouldStop(void *context, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    return static_cast<Transfer *>(context)->request.stop.stop_requested();
}

void setSecurity(CURL *curl, const WebRequest &request)
{
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, request.mayUseFtp ? "http,https,ftp,ftps" : "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, mostRedirections);
    if (request.user.isEmpty())
        return;
    curl_easy_setopt(curl, CURLOPT_USERNAME, request.user.toUtf8().constData());
    curl_easy_setopt(curl, CURLOPT_PASSWORD, request.password.toUtf8().constData());
    curl_easy_setopt(curl, CURLOPT_HTTPAUTH, CURLAUTH_ANYSAFE | CURLAUTH_BASIC);
}

void setLimits(CURL *curl, Transfer &transfer)
{
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, silenceTimeout);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, silenceTimeout);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, shouldStop);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
}

} // namespace

WebAnswer sendWebRequest(const WebRequest &request)
{
    WebAnswer answer;
    Transfer transfer{request, answer, DiskRoom(request.target ? folderOf(request.target->fileName()) : QString())};
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
    curl_slist *headers = nullptr;
    for (const QByteArray &header : request.headers)
        headers = curl_slist_append(headers, header.constData());
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> ownedHeaders(headers, curl_slist_free_all);

    // Names of jobs in an address often have blanks and accented letters. What is encoded already stays as it is, unlike the sign
    // in "20%.pdf". VBScript's Escape writes "%u20AC", which sites on Windows know.
    static const QRegularExpression percentSign(u"%(?![0-9A-Fa-f]{2}|u[0-9A-Fa-f]{4})"_s);
    const QByteArray url =
        QString(request.url).replace(percentSign, u"%25"_s).toUtf8().toPercentEncoding(signsOfAddresses).replace("%25", "%");
    std::array<char, CURL_ERROR_SIZE> problem{};
    curl_easy_setopt(curl.get(), CURLOPT_ERRORBUFFER, problem.data());
    curl_easy_setopt(curl.get(), CURLOPT_URL, url.constData());
    curl_easy_setopt(curl.get(), CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(curl.get(), CURLOPT_WRITEFUNCTION, takeData);
    curl_easy_setopt(curl.get(), CURLOPT_WRITEDATA, &transfer);
    // Some sites refuse whoever doesn't say what he is.
    curl_easy_setopt(curl.get(), CURLOPT_USERAGENT, "Nevaro");
    // Some sites send everybody back until he shows the cookie that he has got. These last as long as the request.
    curl_easy_setopt(curl.get(), CURLOPT_COOKIEFILE, "");
    // An error page must not be stored as the download.
    curl_easy_setopt(curl.get(), CURLOPT_FAILONERROR, request.target ? 1L : 0L);
    if (!request.body.isEmpty()) {
        // libcurl would ask for a page where the service has moved to, as browsers do.
        curl_easy_setopt(curl.get(), CURLOPT_POSTREDIR, CURL_REDIR_POST_301 | CURL_REDIR_POST_302);
        curl_easy_setopt(curl.get(), CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        curl_easy_setopt(curl.get(), CURLOPT_POSTFIELDS, request.body.constData());
    }
    setSecurity(curl.get(), request);
    setLimits(curl.get(), transfer);

    const CURLcode code = curl_easy_perform(curl.get());
    long status = 0;
    curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
    answer.status = int(status);
    if (code != CURLE_OK && answer.error.isEmpty())
        answer.error = QString::fromUtf8(problem.front() ? problem.data() : curl_easy_strerror(code));
    return answer;
}

QString withoutPassword(const QString &url)
{
    static const QRegularExpression login(u"^((?:\\w+://)?[^:/@]*):[^/]*@"_s);
    return QString(url).replace(login, u"\\1@"_s);
}
