/*
 * Lets a test reach the flow wizard, start a flow and learn its folders, and then wait for files
 * to turn up in one of them.
 */
#pragma once

#include "designer/shell/designer.h"
#include "designer/wizard/flow_wizard.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

// The wizard that opens when there is no flow.
inline Pictora::FlowWizard &wizardOf(Designer &designer)
{
    EXPECT_TRUE(waitFor([&] { return designer.window().findChild<Pictora::FlowWizard *>(); }));
    return *designer.window().findChild<Pictora::FlowWizard *>();
}

// Activates the flow, and gives the paths of its folders by their names.
inline QMap<QString, QDir> activate(Designer &designer, const QString &name)
{
    // The flow must be listed and editable before its id is sent. Failures are thrown here,
    // because ASSERT_TRUE cannot be used in a function that returns a value.
    if (!waitFor([&] { return designer.flow(name) && designer.flow(name)->isEditable(); }))
        throw std::runtime_error("No flow: " + name.toStdString());
    const QFuture<void> started = designer.core().workspace().activation.startFlows({designer.flow(name)->flowId()});
    // A finished future alone does not count as success, the flow must also be active.
    if (!waitFor([&] { return started.isFinished(); }) || !designer.flow(name)->isActive()) {
        const Pictora::FlowValidator &refusal = designer.flow(name)->validator();
        const QStringList reasons = refusal.messages + refusal.fieldMessages.keys() + refusal.fieldMessages.values();
        throw std::runtime_error("Not activated: " + reasons.join(u';').toStdString());
    }
    QMap<QString, QDir> folders;
    // Of two folders with the same element name, the later one stays in the map.
    for (const Pictora::BackingFolderInfo &folder : designer.flow(name)->backingFolders())
        folders.insert(folder.elementName, QDir(folder.folderPath));
    return folders;
}

// The number must match exactly. Each look makes a new QDir, because a QDir keeps the listing it
// has once read.
inline bool comesToHold(const QDir &folder, int files)
{
    return waitFor([&] { return QDir(folder.path()).entryList(QDir::Files).size() == files; });
}
