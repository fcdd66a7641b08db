#include "designer/users/users_file.h"

#include "corekit/xml/xml_node.h"
#include "designer/widgets/exported_file.h"

#include <QFile>
#include <QRegularExpression>
#include <QStringDecoder>
#include <QStringEncoder>

using namespace Qt::StringLiterals;
using ZECore::XmlNode;

namespace Pictora {

namespace {

// All our export files hide passwords with this key and marker.
constexpr char key = 0x31;
const QByteArray marker = "~$#~";

const QByteArray separator = ";\t";
constexpr int indentation = 4;

QByteArray xoredWithKey(QByteArray bytes)
{
    for (char &byte : bytes)
        byte = char(byte ^ key);
    return bytes;
}

QString scrambled(const QString &password)
{
    return QString::fromLatin1((marker + xoredWithKey(password.toUtf8())).toBase64());
}

QString unscrambled(const QString &text)
{
    const QByteArray bytes = QByteArray::fromBase64(text.toLatin1());
    return bytes.startsWith(marker) ? QString::fromUtf8(xoredWithKey(bytes.mid(marker.size()))) : text;
}

QStringList fieldsOf(const UserEntry &user)
{
    return {user.name, user.fullName, user.email, user.role, user.group, scrambled(user.password)};
}

UserEntry userOf(const QStringList &fields)
{
    return {fields.value(0), fields.value(1), fields.value(2), fields.value(3), fields.value(4), unscrambled(fields.value(5))};
}

const QStringList names{u"name"_s, u"fullName"_s, u"email"_s, u"role"_s, u"group"_s, u"password"_s};

QByteArray asXml(const QList<UserEntry> &users)
{
    XmlNode list{.name = u"user-list"_s};
    for (const UserEntry &user : users) {
        XmlNode &entry = list.add(u"user"_s);
        const QStringList fields = fieldsOf(user);
        for (qsizetype i = 0; i < names.size(); ++i)
            entry.setAttribute(names[i], fields[i]);
    }
    return list.toXml(indentation);
}

QByteArray asText(const QList<UserEntry> &users)
{
    QStringList lines;
    // The text form has no escapes, so what would part fields or lines becomes a blank.
    for (const UserEntry &user : users)
        lines
            << fieldsOf(user).replaceInStrings(QRegularExpression(u"[\\t\\r\\n]"_s), u" "_s).join(QString::fromLatin1(separator));
    return QStringEncoder(QStringEncoder::Utf16LE, QStringEncoder::Flag::WriteBom).encode(lines.join(u'\n'));
}

} // namespace

// Only the owner may read the file, since the passwords are barely hidden.
QString writeUsers(const QString &path, const QList<UserEntry> &users)
{
    return GuiLib::writeExport(path, path.endsWith(".txt"_L1) ? asText(users) : asXml(users),
                               QFile::ReadOwner | QFile::WriteOwner);
}

std::optional<QList<UserEntry>> readUsers(const QString &path)
{
    QList<UserEntry> users;
    if (path.endsWith(".txt"_L1)) {
        QFile file(path);
        if (!file.open(QIODevice::ReadOnly))
            return {};
        QString text = QStringDecoder(QStringDecoder::Utf16).decode(file.readAll());
        // Any other text gives a long list of strange letters.
        if (!text.isEmpty() && !text.contains(QString::fromLatin1(separator)))
            return {};
        for (const QString &line : text.remove(u'\r').split(u'\n', Qt::SkipEmptyParts))
            users << userOf(line.split(QString::fromLatin1(separator)));
    } else {
        const std::optional<XmlNode> list = XmlNode::load(path);
        if (!list || list->name != "user-list"_L1)
            return {};
        for (const XmlNode &entry : list->children) {
            if (entry.name != "user"_L1)
                continue;
            QStringList fields;
            for (const QString &name : names)
                fields << entry.attribute(name);
            users << userOf(fields);
        }
    }
    users.removeIf([](const UserEntry &user) { return user.name.isEmpty(); });
    return users;
}

} // namespace Pictora
