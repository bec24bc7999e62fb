#pragma once

#include <string>

#include "matrix_market.h"

/// Makes a model problem on m×m×m points, by names such as "poisson:60":
///   poisson      heat conduction, type 2
///   box          the same with all 26 neighbours, type 2
///   elastic      three displacements a point, all 26 neighbours, type 2
///   layers       conduction that is strong along one axis and weak along another, type 2
///   edges        magnetic fields on the edges of cells, type 2
///   network      links between m³ points, some of which have many, type 2
///   saddle       optimal control: two fields and a constraint, type -2
///   wind         convection and diffusion, type 11
///   species      six fields that react with each other, type 11
///   sound        damped waves, type 6
/// Throws std::runtime_error for other names.
System make_model(const std::string& text);

/// The matrix of `system`, stored as another type asks. From unsymmetric to symmetric types only the upper triangle remains.
System stored_as(int type, const System& system);
