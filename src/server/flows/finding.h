#pragma once

#include <QList>
#include <QStringList>

// Something to say about a flow that is checked or imported.
struct Finding
{
    QString text; // English, with %1 ... for the arguments
    QStringList arguments;
    QString objectId, fieldName;   // what it is about; empty: the whole flow
    QString kind = "SubmitResult"; // or "Abort", "Fatal", "Alert", "Info": its element in the answer
};

Finding refusal(const QString &text, const QStringList &arguments = {}); // nothing was stored

QString filledIn(const Finding &); // English

// The answer document: <Data><Abort Success="false" Message="..." .../></Data>, texts in the user's language.
QString findingsXml(const QList<Finding> &, const QString &flowId);
