#pragma once

class FlowElementInterface;
class Job;
class Tidewell;

// Checks the properties whose values are worked out for each job. One that is not valid fails the job, and the answer is false.
bool checkDynamicProperties(FlowElementInterface &element, Tidewell &s, Job &job);
