#pragma once

#include <string>
#include <vector>

// A library that stands for two of the phone's: the OpenGL ES 1 client, and OpenCL, whose events are kernel
// sync objects here.
namespace otherdrivers {

// What the driver has asked of the client since the last time. Contexts count from 1.
std::vector<std::string> TakeClientCalls();

}  // namespace otherdrivers
