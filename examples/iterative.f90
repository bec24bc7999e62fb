! Solves a large system with an unsymmetric matrix iteratively.
program iterative
    implicit none
    integer, parameter :: side = 40, plane = side * side, n = plane * side, type = 11
    integer :: ia(n + 1), ja(7 * n), iparm(64), perm(n), error, entries, k
    double precision :: a(7 * n), b(n), x(n), dparm(64)
    integer(8) :: handle(64)

    ! A fluid that carries heat through a cube of side x side x side points: each one depends more on the neighbours that the flow
    ! comes from.
    entries = 0
    do k = 1, n
        ia(k) = entries + 1
        if (k > plane) call add(k - plane, -1.2d0)
        if (mod(k - 1, plane) >= side) call add(k - side, -1.3d0)
        if (mod(k - 1, side) > 0) call add(k - 1, -1.6d0)
        call add(k, 6.1d0)
        if (mod(k, side) > 0) call add(k + 1, -0.4d0)
        if (mod(k - 1, plane) < plane - side) call add(k + side, -0.7d0)
        if (k <= n - plane) call add(k + plane, -0.8d0)
        b(k) = sum(a(ia(k):entries))
    end do
    ia(n + 1) = entries + 1

    iparm(3) = 0
    call vextralinit(handle, type, 1, iparm, dparm, error)
    call vextral(handle, 1, 1, type, 13, n, a, ia, ja, perm, 1, iparm, 0, b, x, error, dparm)
    if (error /= 0) then
        print '(a, i0)', 'vextral failed with error ', error
        stop 1
    end if
    print '(i0, a, f0.4, a, f0.4)', int(dparm(35)), ' steps, x = ', x(1), ' ... ', x(n)
    call vextral(handle, 1, 1, type, -1, n, a, ia, ja, perm, 1, iparm, 0, b, x, error, dparm)

contains

    subroutine add(column, value)
        integer, intent(in) :: column
        double precision, intent(in) :: value
        entries = entries + 1
        ja(entries) = column
        a(entries) = value
    end subroutine
end program iterative
