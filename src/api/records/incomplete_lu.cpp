// Incomplete LU factors with given parameters.

#include "api/export.h"
#include "krylov/ldl_report.h"
#include "krylov/preconditioner.h"
#include "sparse/magnitudes.h"

using namespace vx;

#pragma GCC visibility push(default)
// A const at namespace scope would have internal linkage; extern "C" written on the declaration
// itself keeps the symbol reachable for other programs.
extern "C" const char* const zema_drop_style_names[3] = {drop_styles[0], drop_styles[1], drop_styles[2]};
#pragma GCC visibility pop

extern "C" {

EXPORT precon* precon_ilut_create_param(int fill, double droptol)
{
    return with_parameters(precon_ilut_create(), {fill}, {droptol});
}

EXPORT precon* precon_iluc_create_param(unsigned drop_style, unsigned maxfill_strategy, double droptol, double fill, double min_pivot)
{
    return with_parameters(precon_iluc_create(), {int(drop_style), int(maxfill_strategy)}, {droptol, fill, min_pivot});
}

EXPORT void qsplit_C(double* values, int* indices, int len, int ncut)
{
    // A negative ncut, or one of len and more, leaves both arrays as they are: with len 5, the
    // cuts 0 to 4 are carried out.
    if (ncut >= 0 && ncut < len) split_by_magnitude(len, indices, values, ncut);
}

}
