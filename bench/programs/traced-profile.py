import cProfile


def fib(n):
    if n < 2:
        return n
    return fib(n - 1) + fib(n - 2)


profile = cProfile.Profile()
profile.runcall(fib, 30)
print(max(routine.callcount for routine in profile.getstats()))
