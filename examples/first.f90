! Solves a system of linear equations with a small symmetric positive definite matrix. Complex ones are solved in the same way, with complex a, b and x.
! A file that has both calls vextral_z for the complex ones, since compilers want the same types in all calls of a name.
program first
    implicit none
    integer, parameter :: n = 4, type = 2
    !      4 -1  .  .      The upper triangle, row by row.
    ! A = -1  4 -1  .
    !      . -1  4 -1
    !      .  . -1  4
    integer :: ia(n + 1) = [1, 3, 5, 7, 8]
    integer :: ja(7) = [1, 2, 2, 3, 3, 4, 4]
    double precision :: a(7) = [4, -1, 4, -1, 4, -1, 4]
    double precision :: b(n) = [2, 4, 6, 13], x(n), dparm(64)
    integer :: iparm(64), perm(n), error
    integer(8) :: handle(64)

    iparm(3) = 0                ! as many threads as there are processors
    call vextralinit(handle, type, 0, iparm, dparm, error)

    ! Phase 13: analyse, factorize and solve
    call vextral(handle, 1, 1, type, 13, n, a, ia, ja, perm, 1, iparm, 0, b, x, error, dparm)
    if (error /= 0) then
        print '(a, i0)', 'vextral failed with error ', error
        stop 1
    end if
    print '(a, 4(1x, g0.6))', 'x =', x

    ! Phase -1: release the memory
    call vextral(handle, 1, 1, type, -1, n, a, ia, ja, perm, 1, iparm, 0, b, x, error, dparm)
end program first
