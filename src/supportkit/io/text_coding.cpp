#include "supportkit/io/text_coding.h"

#include "corekit/text/encode.h"

#include <QStringConverter>

QString decodeText(const QByteArray &bytes, const QString &encoding)
{
    if (encoding.isEmpty())
        return Helmfern::Encode::decode(bytes);
    QStringDecoder decoder(Helmfern::Encode::codePageFor(encoding.toLatin1()).constData());
    return decoder.isValid() ? decoder(bytes) : QString();
}

std::optional<QByteArray> encodeText(const QString &text, const QString &encoding, bool beginsFile)
{
    if (encoding.isEmpty())
        return text.toUtf8();
    const QByteArray name = Helmfern::Encode::codePageFor(encoding.toLatin1());
    // The names that end in LE or BE already tell the order.
    const auto known = QStringConverter::encodingForName(name.constData());
    const bool needsMark = beginsFile && (known == QStringConverter::Utf16 || known == QStringConverter::Utf32);
    QStringEncoder encoder(name.constData(), needsMark ? QStringConverter::Flag::WriteBom : QStringConverter::Flag::Default);
    return encoder.isValid() ? std::optional<QByteArray>(encoder(text)) : std::nullopt;
}
