#include "corekit/flow/element_type.h"

using namespace Qt::StringLiterals;

namespace ZECore {

QString elementTypeText(ElementType type)
{
    switch (type) {
    case ElementType::Application:
        return u"Application"_s;
    case ElementType::ArchiveHierarchy:
        return u"ArchiveHierarchy"_s;
    case ElementType::Checkpoint:
        return u"Checkpoint"_s;
    case ElementType::CheckpointViaMail:
        return u"CheckpointViaMail"_s;
    case ElementType::Compress:
        return u"Compress"_s;
    case ElementType::FileType:
        return u"FileType"_s;
    case ElementType::Folder:
        return u"Folder"_s;
    case ElementType::FTPReceive:
        return u"FTPReceive"_s;
    case ElementType::FTPSend:
        return u"FTPSend"_s;
    case ElementType::JobDismantler:
        return u"JobDismantler"_s;
    case ElementType::MailReceive:
        return u"MailReceive"_s;
    case ElementType::MailSend:
        return u"MailSend"_s;
    case ElementType::ProblemFilesFolder:
        return u"ProblemFilesFolder"_s;
    case ElementType::RecycleBin:
        return u"RecycleBin"_s;
    case ElementType::ScriptElement:
        return u"ScriptElement"_s;
    case ElementType::SubmitHierarchy:
        return u"SubmitHierarchy"_s;
    case ElementType::SubmitPoint:
        return u"SubmitPoint"_s;
    case ElementType::Uncompress:
        return u"Uncompress"_s;
    case ElementType::XSLTTransform:
        return u"XSLTTransform"_s;
    case ElementType::Filter:
        return u"Filter"_s;
    case ElementType::Move:
        return u"Move"_s;
    case ElementType::NoOp:
        return u"NoOp"_s;
    case ElementType::TrafficLight:
        return u"TrafficLight"_s;
    case ElementType::Automator:
        return u"Automator"_s;
    case ElementType::ExportMetadata:
        return u"ExportMetadata"_s;
    case ElementType::JobAssembler:
        return u"JobAssembler"_s;
    }
    return {};
}

} // namespace ZECore
