#pragma once

#include <QString>

namespace ZECore {

// The types of elements and connections that code has rules for. Each enumerator is spelt like the value of the field "Type".
// A flow may hold other types too: plug-ins and script packages bring their own.
enum class ElementType {
    // Built-in elements.
    Application,
    ArchiveHierarchy,
    Checkpoint,
    CheckpointViaMail,
    Compress,
    FileType,
    Folder,
    FTPReceive,
    FTPSend,
    JobDismantler,
    MailReceive,
    MailSend,
    ProblemFilesFolder,
    RecycleBin,
    ScriptElement,
    SubmitHierarchy,
    SubmitPoint,
    Uncompress,
    XSLTTransform,

    // Connections.
    Filter,
    Move,
    NoOp,
    TrafficLight,

    // Elements that others may bring as plug-ins.
    Automator,
    ExportMetadata,
    JobAssembler,
};

// The text that stands for the type in flows and tickets.
QString elementTypeText(ElementType type);

} // namespace ZECore
