# How the tests of the whole device wait: for what must happen, and not for a time. On a busy machine all takes longer. Only a test
# that fails waits to the end, and then loses its patience, so that it comes to its own end.
#
#     . "$(dirname "$0")/../support/waiting.sh"
#     waitFor "an address" hasAddress
#     exit $((failures > 0))

patience=180 # seconds
failures=0

# Tests that end with the first failure have their own.
fail() {
    echo "FAILED: $*"
    failures=$((failures + 1))
}
# waitFor WHAT COMMAND...: tries until the command succeeds, or fails
waitFor() {
    local end=$((SECONDS + patience))
    until "${@:2}" >/dev/null 2>&1; do
        if [ $SECONDS -ge $end ]; then
            patience=20
            fail "$1"
            return 1
        fi
        sleep 0.1
    done
}
# Empty the file of a command that you start in the background: until it begins, what the one before said is still found there.
becomes() { waitFor "never: $*" "$@"; }
