#pragma once

/// Marks the functions that callers of the shared library see.
#define EXPORT __attribute__((visibility("default")))

/// One more spelling of an exported function that is defined in the same file.
#define ALIAS(name, target) extern "C" EXPORT decltype(target) name __attribute__((alias(#target)));
