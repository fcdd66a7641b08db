#pragma once

#include <functional>
#include <vector>

// How far this thread's work has come. Steps lie in one another: a step's weight is its share of the step around it.
class GProgressCenter
{
public:
    static GProgressCenter &Get(); // this thread's own

    std::function<void(double)> onChanged; // the done fraction, never going back within the outermost step

    void Abort() { aborted_ = true; } // the next step throws GAbortException instead of beginning
    void BeginStep(double weight);
    void EndStep();

private:
    struct Step
    {
        double weight, done;
    };
    double GetDone() const;

    std::vector<Step> steps_;
    double reported_ = 0;
    bool aborted_ = false;
};
