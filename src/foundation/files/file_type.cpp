#include "foundation/files/file_type.h"

#include "foundation/text/messages.h"

#include <strings.h>

#include <span>

static std::span<const GFileType> getRegisteredFileTypes()
{
    static const GFileType types[] = {
        {1, 7000, "pdf", "CARO", "PDF "},  {6, 7005, "icc", "sync", "prof"},   {7, 7005, "icm", "sync", "prof"},
        {8, 7005, "pf", "KCMM", "prof"},   {9, 7006, "tmp", "????", "TEXT"},   {12, 7010, "joboptions", "DSTL", "JOpt"},
        {14, 7007, "txt", "????", "TEXT"}, {15, 7008, "ps", "LMAN", "TEXT"},   {16, 7009, "qpo", "LMAN", "XQPO"},
        {17, 7011, "qpj", "XPR3", "XQPJ"}, {18, 7012, "pdfs", "LMAN", "TEXT"}, {19, 7013, "prst", "LMAN", "TEXT"},
        {21, 7015, "ppd", "ALD5", "TEXT"}, {10, 7016, "exe", "????", "APPL"},  {23, 7019, "printsettings", "????", "????"},
        {26, 7023, "xml", "????", "????"}, {27, 7024, "xml", "XPR3", "XML "},  {28, 7025, "xml", "XPR3", "XML "},
    };
    return types;
}

std::string_view GFileType::GetName() const
{
    return GetMessage(id);
}

std::optional<GFileType> GFileType::FindByCode(int index)
{
    for (const GFileType &type : getRegisteredFileTypes())
        if (type.index == index)
            return type;
    return std::nullopt;
}

GFileType GFileType::FindByExtension(std::string_view extension)
{
    const std::string wanted(extension);
    for (const GFileType &type : getRegisteredFileTypes())
        if (::strcasecmp(type.extension.c_str(), wanted.c_str()) == 0)
            return type;
    return {.extension = wanted};
}
