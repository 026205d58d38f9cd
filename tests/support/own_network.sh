# Starts a test anew in a network of its own, where the print server's ports are free. Where nobody may make one, the test is skipped.
#
#     . "$(dirname "$0")/../support/own_network.sh"
if [ -z "${OWN_NETWORK:-}" ]; then
    unshare -rn true || exit 77
    OWN_NETWORK=1 exec unshare -rn "$0" "$@"
fi
ip link set lo up
