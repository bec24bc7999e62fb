#pragma once

/// For short functions whose loops take much of the time: compiled for several generations of processors, the best one is
/// chosen when the library is loaded. May stand on templates; what they call must be inlined to profit. Nothing may be thrown out of
/// them: the compiler takes it for granted, and the process would end.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define VECTORIZED __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
/// For functions that are written differently for each processor; undefined when there is but one version.
/// How long their loops take depends on where these lie in cache lines.
#define FOR_PROCESSOR(name) __attribute__((target("arch=" name), aligned(64)))
#else
#define VECTORIZED
#endif

/// Whether the processor has vectors of 32 bytes. Code that is written for them is slow elsewhere.
inline bool has_long_vectors()
{
#if defined(__x86_64__) && defined(__GNUC__)
    return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
#else
    return false;
#endif
}

/// For what is called inside their loops; INLINED is for lambdas.
#define INLINED __attribute__((always_inline))
#define INLINE inline INLINED
