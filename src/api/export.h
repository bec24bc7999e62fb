#pragma once

/// Marks the functions that callers of the shared library see.
#define EXPORT __attribute__((visibility("default")))

/// One more spelling of an exported function that is defined in the same file.
#define ALIAS(name, target) extern "C" EXPORT decltype(target) name __attribute__((alias(#target)));

/// ALIAS for a function that a header declares with other types of records; these have the same layout.
#define TWIN(name, target) extern "C" EXPORT decltype(name) name __attribute__((alias(#target)));

/// Lower and upper case, with and without an underscore; the lower case without one is defined elsewhere.
#define MORE_SPELLINGS(lower, UPPER, target) ALIAS(lower##_, target) ALIAS(UPPER, target) ALIAS(UPPER##_, target)

/// MORE_SPELLINGS, and again with a letter for real and complex matrices, which changes nothing.
#define TYPED_SPELLINGS(lower, UPPER)                                                                                          \
    MORE_SPELLINGS(lower, UPPER, lower)                                                                                        \
    ALIAS(lower##_d, lower) MORE_SPELLINGS(lower##_d, UPPER##_D, lower)                                                        \
    ALIAS(lower##_z, lower) MORE_SPELLINGS(lower##_z, UPPER##_Z, lower)
