# What ./run, ./test and benchmarks/run share. The caller sets $root to the checkout.

jobs=${JOBS:-$(nproc)}
case ${BUILD_DIR:=build} in
    /*) builds=$BUILD_DIR ;;
    *) builds=$root/$BUILD_DIR ;;
esac

# Runs a command in silence. When it fails, its output goes to standard error and we end with 125.
quietly() {
    local log
    log=$("$@" 2>&1 </dev/null) && return
    printf '%s\n' "$log" >&2
    exit 125
}

install_packages() {
    local as_root=()
    [ "$(id -u)" -eq 0 ] || as_root=(sudo)
    quietly "${as_root[@]}" apt-get update
    quietly "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y "$@"
}

# For the build folder $1. ccache is tried for a new folder only, and the build can do without it.
install_missing_packages() {
    local missing=()
    hash g++ 2>/dev/null || missing+=(g++)
    hash cmake 2>/dev/null || missing+=(cmake)
    hash ninja 2>/dev/null || missing+=(ninja-build)
    [ -e /usr/include/gtest/gtest.h ] || missing+=(libgtest-dev)
    [ -e /usr/include/benchmark/benchmark.h ] || missing+=(libbenchmark-dev)
    [ ${#missing[@]} -eq 0 ] || install_packages "${missing[@]}"
    [ -e "$1" ] || hash ccache 2>/dev/null || (install_packages ccache) 2>/dev/null
}

# Runs a command; who sits at the terminal hears after two seconds why nothing happens.
with_notice() {
    local notice=
    if [ -t 2 ]; then
        # A sleep that outlives us must keep neither our pipe nor the lock.
        { sleep 2 && echo "Building; the first time this takes a minute or more..."; } >&2 9>&- &
        notice=$!
        trap "kill $notice 2>/dev/null" EXIT  # the command may end the script
    fi
    "$@"
    [ -z "$notice" ] || { trap - EXIT; kill $notice 2>/dev/null; }
}

# build PRESET TARGET...: leaves the programs in $bin. Two callers of one folder take turns.
build() {
    local preset=$1 folder=$builds/$1
    shift
    install_missing_packages "$folder"
    quietly mkdir -p "$folder"
    quietly touch "$folder/lock"  # another user may own the folder
    {
        quietly flock 9
        [ -e "$folder/build.ninja" ] || quietly cmake -S "$root" -B "$folder" --preset "$preset"
        with_notice quietly ninja -C "$folder" -j "$jobs" -k 0 --quiet "$@"
    } 9>"$folder/lock"
    bin=$folder/bin
}
