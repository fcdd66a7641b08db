#pragma once

#include "pdf/objects/linear_plan.h"

// Where one object lies in a linearized file. The offset counts as if the file had no hint stream.
struct GALinearPlace
{
    std::uint32_t number = 0;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};

// The data of the primary hint stream, and the entries of its dictionary that locate the tables in them.
struct GAHintTables
{
    std::string entries;
    std::string data;
};

// Throws ValueTooLarge for an offset or a length beyond 32 bits.
GAHintTables MakeHintTables(const GALinearPlan &plan, std::function<GALinearPlace(const GAObject &)> getPlace);
