#pragma once

class UlxGpuScope;

// The GPU scope with the packets of this generation; null when memory is short.
UlxGpuScope* PelkCreateGpuScope();
