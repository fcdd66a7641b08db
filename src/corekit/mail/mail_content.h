// What a mail brings. The program NevaroFileReader finds it out and hands it to the server, so it uses this, too.
#pragma once

#include <QDataStream>
#include <QList>
#include <QString>

namespace ZECore {

// What the dataset "Email" of a job tells.
struct EmailData
{
    QString messageId;
    QString subject;
    QString date;
    QString from;
    QString sender;
    QString replyTo;
    QString to;
    QString cc;
    QString text;
};

struct MailFile
{
    QString path;

    // As the sender gave it. The path has it as a file can have it.
    QString name;

    // True for a large picture that the text shows. It may be a photo to be printed, or decoration.
    bool isShownInText = false;
};

struct MailContent
{
    EmailData data;

    // The plain address in "From".
    QString senderAddress;

    // True when a program has written the mail. Whoever answers it may start an endless exchange.
    bool isAutomatic = false;

    QList<MailFile> files;

    // True when the writer has attached a file.
    bool hasAttachment() const;
};

QDataStream &operator<<(QDataStream &, const MailContent &);
QDataStream &operator>>(QDataStream &, MailContent &);

// A file name that is made of a mail's subject.
QString nameFromSubject(const QString &subject, const QString &suffix);

} // namespace ZECore
