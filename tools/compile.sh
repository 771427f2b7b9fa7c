#!/bin/bash
# Compiles through one cache for all build folders:  compile.sh SOURCES COMPILER ARGUMENTS
set -eo pipefail
export CCACHE_BASEDIR=$1 CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1
export CCACHE_DEPEND=1  # what it reads says the compiler, not a preprocessor before it
sources=$1
shift
for ((i = 1; i <= $#; i++)); do
    next=$((i + 1))
    case "${!i}" in -o) made=${!next} ;; -MF) read=${!next} ;; esac
done

# Of a name with other signs than these Ninja reads only the beginning, and builds all anew at every start.
tell_ninja() {
    [[ $sources == *[!A-Za-z0-9+,/_:.~\(\)}{%=@!\ -]* ]] || return 0
    local names
    names=$(<"$read")
    printf '%s\n' "${names//"${sources// /\\ }"/$(realpath --relative-to=. "$sources")}" >"$read"
}
case "$*" in
    *c++-header*) ;;
    *)
        $(command -v ccache) "$@"
        tell_ninja
        exit
        ;;
esac

# Precompiled headers know their folder, so each build folder makes its own, as HEADER.pch. What is compiled
# with them is found in the cache by the text that went into them: a wrong sum would bring wrong files.
"$@"
cp "$made" "${made%.o}.pch"
sed "s/^[^ ]*: *//; s/ *\\\\$//; s/['\"]/\\\\&/g; s/\\$\\$/\$/g" "$read" | xargs cat | md5sum >"${made%.o}.pch.sum"
tell_ninja
