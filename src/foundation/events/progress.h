#pragma once

#include <functional>
#include <vector>

// How far this thread's work has come. Steps lie in one another: a step's weight is its share of the step around it.
class GProgressCenter
{
public:
    // Returns the calling thread's own instance.
    static GProgressCenter &Get();

    // Receives the fraction that is done. It never decreases within the outermost step.
    std::function<void(double)> onChanged;

    // Makes the next BeginStep throw GAbortException.
    void Abort() { aborted_ = true; }

    void BeginStep(double weight);
    void EndStep();

private:
    struct Step
    {
        double weight;
        double done;
    };
    double GetDone() const;

    std::vector<Step> steps_;
    double reported_ = 0;
    bool aborted_ = false;
};
