#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The text of a settings file:
//
//   #BEGINPREFS
//
//   "ProcessMonitoring"
//   #BEGINDICT
//   "PingInterval" "30"
//   #ENDDICT
//
//   #ENDPREFS
struct GPrefSection
{
    std::string name;
    std::vector<std::pair<std::string, std::string>> values;

    std::string *Find(std::string_view key);
    void Set(std::string_view key, std::string value);
};

// False when the text is damaged; the sections before the damage are there.
bool ReadPrefText(std::string_view text, std::vector<GPrefSection> &sections);
std::string WritePrefText(const std::vector<GPrefSection> &sections);

// In quotes, with each line end, CR LF too, written as \n.
std::string QuotePrefText(std::string_view text);
