# Waits until no other script builds in this project, and keeps others waiting until unlock_build:
#   . tools/lock_build.sh
lock_build() {
    local folder
    folder=$(dirname "${BASH_SOURCE[0]}")/../build
    mkdir -p "$folder"
    exec 9>"$folder/lock"
    flock -n 9 || { echo "Another build is running. This one starts when it has ended."; flock 9; }
}
unlock_build() { exec 9>&-; }
lock_build
