#pragma once

#include <QList>
#include <QStringList>

// Something to say about a flow that is checked or imported.
struct Finding
{
    // In English, with %1, %2 and so on for the arguments.
    QString text;

    QStringList arguments;

    // The object and the field that the finding is about. Both are empty when it concerns the whole flow.
    QString objectId;

    QString fieldName;

    // The finding's element in the answer: "SubmitResult", "Abort", "Fatal", "Alert" or "Info".
    QString kind = "SubmitResult";
};

// An "Abort" finding, which tells that nothing was stored.
Finding refusal(const QString &text, const QStringList &arguments = {});

// The English text with its arguments filled in.
QString filledIn(const Finding &);

// The answer document: <Data><Abort Success="false" Message="..." .../></Data>, texts in the user's language.
QString findingsXml(const QList<Finding> &, const QString &flowId);
