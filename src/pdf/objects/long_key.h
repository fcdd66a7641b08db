#pragma once

#include "pdf/objects/value.h"

// Version 5 stores a random file key of 32 bytes, encrypted once with each password.
struct GALongKey
{
    std::string key;
    bool isOwner = false;
};

std::optional<GALongKey> FindLongKey(const GADict &encrypt, int revision, std::string_view password);
