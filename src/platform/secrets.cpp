/*
 * Encrypts texts with AES-256-GCM under a key that the installation's programs share, and hands
 * out random secrets that each lie in a file of their own. Key and secrets both go through
 * readOrMake(): what the file already holds wins over the caller's fresh bytes, so programs that
 * start together get the same value. Stored text is known by its mark and decoded length, and
 * other text passes through as plain. Failures travel as empty arrays up to the public functions.
 */
#include "platform/secrets.h"

#include "platform/paths.h"

#include <QFile>
#include <QFileInfo>
#include <QTemporaryFile>

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr int keySize = 32;
constexpr int nonceSize = 12;
constexpr int tagSize = 16;
// 48 bytes make 64 Base64 characters, so a secret of the former 43 can be told by its length
// alone.
constexpr int secretSize = 48;
constexpr int formerSecretLength = 43;

// The mark is followed by the Base64 of nonce, ciphertext and tag.
const QString mark = "enc1:";

const QString keyName = "secret.key";

QByteArray randomBytes(int count)
{
    QByteArray bytes(count, 0);
    // Failure gives an empty array, so the zeros it was filled with do not end up as a key or
    // nonce.
    return RAND_bytes(reinterpret_cast<unsigned char *>(bytes.data()), count) == 1 ? bytes : QByteArray();
}

QByteArray readFile(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Several programs may start at once: the first one's content counts, and nobody reads half of it.
QByteArray readOrMake(const QString &path, const QByteArray &first)
{
    const QByteArray name = QFile::encodeName(path);
    if (!first.isEmpty() && makeClosedFolder(QFileInfo(path).path()) && !QFile::exists(path)) {
        // The draft lies in the same folder because link() cannot reach another file system.
        // Unlike a rename, link() fails when the name exists, so a program that comes second
        // leaves the first one's file alone and reads that.
        QTemporaryFile draft(path + ".XXXXXX");
        struct stat folder;
        // The folder decides who may read the file: 2770 gives 0660, and 0700 gives 0600. Content
        // and mode are on the disk before the file gets its name.
        if (draft.open() && ::stat(QFile::encodeName(QFileInfo(path).path()), &folder) == 0 &&
            ::fchmod(draft.handle(), folder.st_mode & 0660) == 0 && draft.write(first) == first.size() && draft.flush() &&
            ::fsync(draft.handle()) == 0)
            ::link(QFile::encodeName(draft.fileName()), name);
    }
    return readFile(path);
}

QString machineFile(const QString &name)
{
    const QString folder = specialFolderPath(SpecialFolder::MachineData);
    return folder.isEmpty() ? folder : folder + '/' + name;
}

QByteArray installationKey()
{
    const QString path = machineFile(keyName);
    const QByteArray key = path.isEmpty() ? QByteArray() : readOrMake(path, randomBytes(keySize));
    return key.size() == keySize ? key : QByteArray();
}

// It opens nothing any more, and no new password could be protected. Only whoever stores one may call this: another program may
// have made a new key meanwhile, or somebody is putting it back from a backup.
void removeCutOffKey()
{
    const QFileInfo present(machineFile(keyName));
    if (present.isFile() && present.size() != keySize)
        QFile::remove(present.filePath());
}

// What is protected, or nothing when the text is plain.
QByteArray protectedBytes(const QString &text)
{
    if (!text.startsWith(mark))
        return {};
    const QByteArray::FromBase64Result decoded =
        QByteArray::fromBase64Encoding(text.mid(mark.size()).toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
    // Fewer than 29 bytes cannot hold nonce, tag and one byte of ciphertext, so such a text counts
    // as plain.
    return decoded.decoded.size() > nonceSize + tagSize ? decoded.decoded : QByteArray();
}

using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const unsigned char *bytes(const QByteArray &array)
{
    return reinterpret_cast<const unsigned char *>(array.constData());
}

QByteArray encrypt(const QByteArray &text, const QByteArray &key)
{
    // GCM needs a new nonce for each text under the same key, so protecting one text twice gives
    // two different results.
    const QByteArray nonce = randomBytes(nonceSize);
    const CipherContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    QByteArray cipher(text.size(), 0);
    QByteArray tag(tagSize, 0);
    int size = 0;
    const bool done = !nonce.isEmpty() &&
                      EVP_EncryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) == 1 &&
                      EVP_EncryptUpdate(context.get(), reinterpret_cast<unsigned char *>(cipher.data()), &size, bytes(text),
                                        int(text.size())) == 1 &&
                      EVP_EncryptFinal_ex(context.get(), nullptr, &size) == 1 &&
                      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tagSize, tag.data()) == 1;
    return done ? nonce + cipher + tag : QByteArray();
}

std::optional<QByteArray> decrypt(const QByteArray &stored, const QByteArray &key)
{
    const QByteArray cipher = stored.mid(nonceSize, stored.size() - nonceSize - tagSize);
    QByteArray tag = stored.right(tagSize);
    QByteArray text(cipher.size(), 0);
    const CipherContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    // The tag has to be set before the last call, which checks it: changed bytes or another key
    // make it fail, and the decrypted text is dropped.
    const bool done = !key.isEmpty() &&
                      EVP_DecryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(stored)) == 1 &&
                      EVP_DecryptUpdate(context.get(), reinterpret_cast<unsigned char *>(text.data()), &size, bytes(cipher),
                                        int(cipher.size())) == 1 &&
                      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()) == 1 &&
                      EVP_DecryptFinal_ex(context.get(), nullptr, &size) == 1;
    return done ? std::optional(text) : std::nullopt;
}

} // namespace

std::optional<QString> protectText(const QString &plain)
{
    // Text that is already protected is returned as it is, so a second call does not encrypt
    // twice.
    if (plain.isEmpty() || !protectedBytes(plain).isEmpty())
        return plain;
    removeCutOffKey();
    const QByteArray key = installationKey();
    const QByteArray stored = key.isEmpty() ? key : encrypt(plain.toUtf8(), key);
    return stored.isEmpty() ? std::nullopt : std::optional(mark + QString::fromLatin1(stored.toBase64()));
}

std::optional<QString> unprotectText(const QString &stored)
{
    const QByteArray content = protectedBytes(stored);
    if (content.isEmpty())
        return stored;
    const auto text = decrypt(content, installationKey());
    return text ? std::optional(QString::fromUtf8(*text)) : std::nullopt;
}

QString installationSecret(const QString &name)
{
    const QString path = machineFile("secrets/" + name);
    const QByteArray first = randomBytes(secretSize).toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
    if (path.isEmpty())
        return {};
    if (QFileInfo(path).size() == formerSecretLength)
        QFile::remove(path);
    const QByteArray secret = readOrMake(path, first);
    // Still the former length means that the old file could not be replaced; its secret is refused
    // rather than used.
    return secret.size() == formerSecretLength ? QString() : QString::fromLatin1(secret);
}

} // namespace platform
