/*
 * Gives the filter tests their common path: bytes become a memory stream, a filter is laid over
 * it, and the result is read twice and compared. Each use of run therefore also tests Rewind and
 * reading in small pieces.
 */
#pragma once

#include "error_of.h"
#include "foundation/errors/exception.h"
#include "foundation/filters/hex.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

inline GSource over(std::string bytes)
{
    return NewMemoryInStream(GBytes(std::move(bytes)));
}

// What a filter gives, asked for everything, in small pieces, and once more from the start.
inline std::string drain(GInStream &stream)
{
    const std::string all = stream.ReadAll(1 << 30);
    stream.Rewind();
    std::string pieces;
    // Seven bytes fit neither the 16-byte blocks of AES nor the groups of four or five in ASCII85,
    // so reads end in the middle of them.
    std::array<char, 7> piece;
    for (std::size_t count; (count = stream.Read(piece)) > 0;)
        pieces.append(piece.data(), count);
    EXPECT_EQ(pieces.size(), all.size());
    // Comparing inside EXPECT_TRUE keeps large binary data out of the failure message.
    EXPECT_TRUE(pieces == all);
    return all;
}

// Further arguments, such as a row shape or a predictor, go to the filter's constructor after the
// source.
template<class Filter, class... More>
std::string run(std::string bytes, More... more)
{
    Filter filter(over(std::move(bytes)), more...);
    return drain(filter);
}

inline std::string makeNoise(std::size_t size, int values)
{
    // The seed is the size, so a given size and value count yield the same bytes in each run. With
    // values of 1, all bytes are zero.
    std::mt19937 random(static_cast<unsigned>(size));
    std::string noise;
    for (std::size_t i = 0; i < size; ++i)
        noise.push_back(static_cast<char>(random() % values));
    return noise;
}

inline std::string fromHex(std::string digits)
{
    return run<GHexDecode>(std::move(digits));
}
