/*
 * Turns a mail that has been taken apart into a stream and back, and makes file names of subjects.
 * The stream holds no field names or version, so both directions must keep the same fields in the
 * same order.
 */
#include "corekit/mail/mail_content.h"

#include "corekit/files/job_name.h"
#include "corekit/text/name_text.h"

#include <algorithm>

namespace ZECore {

constexpr int longestSubjectInName = 200;

bool MailContent::hasAttachment() const
{
    // Without files all_of is true, so the answer is false.
    return !std::ranges::all_of(files, &MailFile::isShownInText);
}

static QDataStream &operator<<(QDataStream &stream, const MailFile &file)
{
    return stream << file.path << file.name << file.isShownInText;
}

static QDataStream &operator>>(QDataStream &stream, MailFile &file)
{
    return stream >> file.path >> file.name >> file.isShownInText;
}

// Qt would copy a large text to write it in another order.
constexpr auto byteOrder = QDataStream::LittleEndian;

QDataStream &operator<<(QDataStream &stream, const MailContent &mail)
{
    const EmailData &data = mail.data;
    stream.setByteOrder(byteOrder);
    stream << data.messageId << data.subject << data.date << data.from << data.sender << data.replyTo << data.to << data.cc;
    return stream << data.text << mail.senderAddress << mail.isAutomatic << mail.files;
}

QDataStream &operator>>(QDataStream &stream, MailContent &mail)
{
    EmailData &data = mail.data;
    // A new QDataStream is big endian and would misread the lengths. A failure shows only in the
    // stream's status.
    stream.setByteOrder(byteOrder);
    stream >> data.messageId >> data.subject >> data.date >> data.from >> data.sender >> data.replyTo >> data.to >> data.cc;
    return stream >> data.text >> mail.senderAddress >> mail.isAutomatic >> mail.files;
}

// Each answer has a colon in its subject, which needs no checksum. What is cut off does.
QString nameFromSubject(const QString &subject, const QString &suffix)
{
    const QString legal = sanitizeNameKeepTail(subject);
    const QString name = shortenName(legal, longestSubjectInName) + suffix;
    // In NFC a letter and its separate accent count as one character. A subject cut from 250
    // characters to 200 gives 200 < 250, hence a checksum of the whole subject.
    const bool isCut = name.size() - suffix.size() < subject.normalized(QString::NormalizationForm_C).size();
    return isCut ? JobName::withChecksum(name, subject.toUtf8()) : name;
}

} // namespace ZECore
