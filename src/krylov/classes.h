#pragma once

// All classes that classes.def names
#include "krylov/approximate_inverse.h"
#include "krylov/blocks.h"
#include "krylov/crout.h"
#include "krylov/ldl_classes.h"
#include "krylov/saddle.h"
#include "krylov/scalar_ldl.h"
#include "krylov/simple_classes.h"
#include "krylov/threshold.h"
