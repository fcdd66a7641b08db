#pragma once

#include "pdf/objects/value.h"

// Version 5 keeps a random key of 32 bytes in the file, locked with each password.
struct GALongKey
{
    std::string key;
    bool isOwner = false;
};

std::optional<GALongKey> FindLongKey(const GADict &encrypt, int revision, std::string_view password);
