/*
 * Declares two stream filters, one that unpacks run-length data and one that packs it, both
 * working through the overridden Produce and Restart and keeping their own state between calls.
 */
#pragma once

#include "foundation/streams/stream.h"

class GRunLengthDecode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    void CopyBytes(int count, std::string &out);

    bool ended_ = false;
};

class GRunLengthEncode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    // The bytes that no packet holds yet.
    std::string input_;

    bool ended_ = false;
};
