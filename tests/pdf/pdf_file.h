#pragma once

#include "foundation/error_of.h"
#include "foundation/errors/exception.h"
#include "foundation/temporary_folder.h"

#include <map>
#include <string>

// A file with these objects, by number, and a table that knows them.
inline std::string makeFile(const std::map<int, std::string> &objects, const std::string &trailer = "/Root 1 0 R")
{
    // qpdf 12 ignores objects whose number is larger than a third of the file's length.
    const std::string padding(3 * objects.rbegin()->first, ' ');
    std::string file = "%PDF-1.5\n%" + padding + "\n";
    std::string table;
    for (const auto &[number, body] : objects) {
        char line[64];
        std::snprintf(line, sizeof line, "%d 1\n%010zu 00000 n \n", number, file.size());
        table += line;
        file += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    }
    const std::string start = std::to_string(file.size());
    return file + "xref\n0 1\n0000000000 65535 f \n" + table + "trailer\n<< /Size " +
           std::to_string(objects.rbegin()->first + 1) + " " + trailer + " >>\nstartxref\n" + start + "\n%%EOF\n";
}

inline std::string makeStream(const std::string &entries, const std::string &data)
{
    return "<< " + entries + " /Length " + std::to_string(data.size()) + " >>\nstream\n" + data + "\nendstream";
}

// Pages with a text of their own as contents. 1 is the catalog, 2 the page tree; pages begin at 10, contents at 1010.
inline std::map<int, std::string> makePages(int count, const std::string &pageEntries = "", const std::string &rootEntries = "")
{
    std::map<int, std::string> objects;
    std::string kids;
    for (int i = 0; i < count; ++i) {
        kids += std::to_string(10 + i) + " 0 R ";
        objects[10 + i] = "<< /Type /Page /Parent 2 0 R /Contents " + std::to_string(1010 + i) + " 0 R " + pageEntries + " >>";
        objects[1010 + i] = makeStream("", "% page " + std::to_string(i + 1));
    }
    objects[1] = "<< /Type /Catalog /Pages 2 0 R " + rootEntries + " >>";
    objects[2] = "<< /Type /Pages /MediaBox [0 0 200 100] /Count " + std::to_string(count) + " /Kids [ " + kids + "] >>";
    return objects;
}
