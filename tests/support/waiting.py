"""How the tests of the whole device check and wait.

They wait for what must happen, and not for a time: on a busy machine all takes longer. Only a test that fails waits to the end,
and then loses its patience, so that it comes to its own end."""
import sys
import time

patience = 180  # seconds; also for time-outs of sockets and commands
failures = 0


def check(what, passed, details=""):
    global failures, patience
    if not passed:
        failures += 1
        patience = min(patience, 20)
    print(("ok      " if passed else "FAILED  ") + what, "" if passed else details, flush=True)


def until(true, pause=0.05):
    """Asks the function until it returns something true, and returns that; at last whatever it returned."""
    end = time.monotonic() + patience
    while True:
        value = true()
        if value or time.monotonic() > end:
            return value
        time.sleep(pause)


def finish():
    sys.exit(failures != 0)
