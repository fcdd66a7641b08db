/*
 * Turns the nested steps of a thread into one fraction, which is reported as steps end.
 */
#include "foundation/events/progress.h"

#include "foundation/errors/exception.h"

#include <algorithm>

GProgressCenter &GProgressCenter::Get()
{
    thread_local GProgressCenter center;
    return center;
}

void GProgressCenter::BeginStep(double weight)
{
    // The exchange clears the request, so one abort throws once.
    if (aborted_ && aborted_.exchange(false))
        throw GAbortException();
    if (steps_.empty())
        reported_ = 0;
    steps_.push_back({weight, 0});
}

double GProgressCenter::GetDone() const
{
    double done = steps_.empty() ? 1 : 0;
    // From the inside out: an inner step of weight 0.5, half done, gives 0.25; an outer one of
    // weight 1, half done, makes it 0.75.
    for (auto step = steps_.rbegin(); step != steps_.rend(); ++step)
        done = (done + step->done) * step->weight;
    return done;
}

void GProgressCenter::EndStep()
{
    if (steps_.empty())
        return;
    const double weight = steps_.back().weight;
    steps_.pop_back();
    if (!steps_.empty())
        steps_.back().done = std::min(steps_.back().done + weight, 1.0);
    const double done = GetDone();
    if (done <= reported_)
        return;
    reported_ = done;
    if (onChanged)
        onChanged(done);
}
