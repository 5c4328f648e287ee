# Sourced by the commands: installs the packages that are missing and moves to the top of the tree.
cd "$(dirname "${BASH_SOURCE[0]}")/.."

missing=()
while read -r package; do
    case "$package" in '' | \#*) continue ;; esac
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'install ok installed' || missing+=("$package")
done < Scripts/packages.txt

if [ ${#missing[@]} -gt 0 ]; then
    echo "Installing: ${missing[*]}"
    sudo=
    [ "$(id -u)" = 0 ] || sudo=sudo
    $sudo apt-get update -qq
    $sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
fi

# The compiler cache keeps a whole build warm, whichever folder it was made in.
export CCACHE_MAXSIZE=${CCACHE_MAXSIZE:-10G}
