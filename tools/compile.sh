#!/bin/bash
# Compiles one file. All build folders share one compiler cache (ccache), if that is installed.
# CMake calls it for each file:  compile.sh PROJECT_FOLDER COMPILER ARGUMENTS
set -eo pipefail
project=$1
shift
for ((i = 1; i <= $#; i++)); do
    next=$((i + 1))
    case "${!i}" in
        -o) object=${!next} ;;
        -MF) dependencies=${!next} ;; # the file in which the compiler lists all headers that it has read
    esac
done

# The results don't depend on the project's path, so that a copy of the project finds them in the cache, too.
export CCACHE_BASEDIR=$project CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1
export CCACHE_DEPEND=1 # takes the list of headers from the compiler, which is faster than a preprocessor run

# Ninja cuts off a path at characters that it doesn't expect there, misses the header, and builds everything again at
# every start. If the project's path has such characters, the headers are listed by relative paths.
fix_dependencies() {
    [[ $project == *[!A-Za-z0-9+,/_:.~\(\)}{%=@!\ -]* ]] || return 0
    local escaped_project=${project// /\\ } relative_project list
    relative_project=$(realpath --relative-to=. "$project")
    list=$(<"$dependencies")
    printf '%s\n' "${list//"$escaped_project"/$relative_project}" >"$dependencies"
}

# A precompiled header contains the path of its build folder, so it can't come from the cache. Instead, ccache gets a
# checksum of all headers in it (CCACHE_PCH_EXTSUM), by which it recognises the files that are compiled with it.
compile_header() {
    "$@"
    local pch=${object%.o}.pch
    cp "$object" "$pch"
    sed "s/^[^ ]*: *//; s/ *\\\\$//; s/['\"]/\\\\&/g; s/\\$\\$/\$/g" "$dependencies" | xargs cat | md5sum >"$pch.sum"
}

case "$*" in
    *c++-header*) compile_header "$@" ;;
    *) $(command -v ccache) "$@" ;;
esac
fix_dependencies
