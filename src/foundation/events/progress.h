#pragma once

#include <atomic>
#include <functional>
#include <vector>

// How far this thread's work has come. Steps lie in one another: a step's weight is its share of the step around it.
class GProgressCenter
{
public:
    // Returns the calling thread's own instance.
    static GProgressCenter &Get();

    // Receives the fraction that is done. It never decreases within the outermost step. The receiver must not throw.
    std::function<void(double)> onChanged;

    // Makes the next BeginStep throw GAbortException. Any thread may call it.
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
    std::atomic<bool> aborted_ = false;
};

// One step of this thread's work, which lasts as long as the object. Its constructor throws GAbortException after an abort.
class GProgressStep
{
public:
    explicit GProgressStep(double weight) { GProgressCenter::Get().BeginStep(weight); }
    ~GProgressStep() { GProgressCenter::Get().EndStep(); }
    GProgressStep(const GProgressStep &) = delete;
    GProgressStep &operator=(const GProgressStep &) = delete;
};
