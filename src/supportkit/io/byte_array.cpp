/*
 * Makes byte arrays for scripts and gives access to their single bytes. The method create tells
 * the forms of the constructor apart by the number and kind of the arguments; when none fits, it
 * raises an exception in the script and returns null. Conversion between bytes and text is left to
 * encodeText and decodeText.
 */
#include "supportkit/io/byte_array.h"

#include "supportkit/environment/framework_environment.h"
#include "supportkit/io/text_coding.h"

using namespace Qt::StringLiterals;

namespace {

// Limits an array made by size and one joined from two others. Bytes that come from a text aren't
// held against it.
constexpr int largestSize = 256 * 1024 * 1024;

std::optional<QByteArray> bytesOfOne(const QVariant &argument)
{
    // Must come before the number, because toLongLong accepts digits in a text too. The text "12"
    // gives its two bytes 0x31 and 0x32, the number 12 gives twelve zero bytes.
    if (argument.typeId() == QMetaType::QString)
        return argument.toString().toUtf8();
    bool isNumber = false;
    const qint64 size = argument.toLongLong(&isNumber);
    return isNumber && size >= 0 && size <= largestSize ? std::optional(QByteArray(size, '\0')) : std::nullopt;
}

} // namespace

ScriptByteArray::ScriptByteArray(std::shared_ptr<BaseFrameworkEnvironment> environment, const QByteArray &bytes)
    : FrameworkObject(std::move(environment)), m_bytes(bytes)
{
}

std::unique_ptr<FrameworkObject> ScriptByteArray::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                         const QVariantList &arguments)
{
    const auto refuse = [&](const QString &error) -> std::unique_ptr<FrameworkObject> {
        environment->throwException(error);
        return nullptr;
    };
    if (arguments.isEmpty() || arguments.size() > 2)
        return refuse(u"Invalid number of arguments passed to ByteArray constructor"_s);
    if (arguments.size() == 1) {
        const auto bytes = bytesOfOne(arguments[0]);
        return bytes ? std::make_unique<ScriptByteArray>(environment, *bytes)
                     : refuse(u"Invalid argument was passed to ByteArray constructor"_s);
    }
    // An argument that holds no such object gives null here, and the pair is then tried as a text
    // and its encoding.
    const auto *first = qobject_cast<ScriptByteArray *>(arguments[0].value<QObject *>());
    const auto *second = qobject_cast<ScriptByteArray *>(arguments[1].value<QObject *>());
    if (first && second && first->m_bytes.size() + second->m_bytes.size() <= largestSize)
        return std::make_unique<ScriptByteArray>(environment, first->m_bytes + second->m_bytes);
    const bool areTexts = arguments[0].canConvert<QString>() && arguments[1].canConvert<QString>();
    const auto bytes = areTexts ? encodeText(arguments[0].toString(), arguments[1].toString()) : std::nullopt;
    return bytes ? std::make_unique<ScriptByteArray>(environment, *bytes)
                 : refuse(u"Invalid arguments were passed to ByteArray constructor"_s);
}

int ScriptByteArray::at(int index) const
{
    // Without uchar, a byte of 0xFF would come out as -1 where char is signed, and look like an
    // index beyond the end.
    return index >= 0 && index < m_bytes.size() ? uchar(m_bytes[index]) : -1;
}

void ScriptByteArray::set(int index, int byte)
{
    if (index < 0 || index >= m_bytes.size() || byte < 0 || byte > 255)
        return environment()->throwException(u"There is no such byte"_s);
    m_bytes[index] = char(byte);
}

QString ScriptByteArray::toText(const QString &encoding) const
{
    return decodeText(m_bytes, encoding);
}
