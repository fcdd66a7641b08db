// Texts that stand for numbers, truth values and dates, as people and programs write them.
#pragma once

#include <QDateTime>
#include <QString>
#include <QVariant>

#include <optional>

// Reads decimals and fractions: "0.375" and "3/8".
std::optional<double> readNumber(const QVariant &value);

// False for numbers so long that a double changes their last digits, such as those of parcels.
bool hasAllDigits(double number);

// True for "true", "yes" and "1"; false for everything else.
bool readTruth(const QVariant &value);

// The number as a fraction, such as "3/8".
QString fractionText(double number);

// A date counts as precisely as it was written: "2024-05-02" is a whole day.
struct TypedDate
{
    // The first moment of the period, and the first moment after it. Both are invalid when the text is no date.
    QDateTime time;
    QDateTime end;
};
TypedDate readDate(const QVariant &value);

// The same for what comes out of metadata, where a Z always means UTC. Reads the dates of mails, too.
TypedDate readForeignDate(const QString &text);

QVariant dateOrNull(const QVariant &value);
