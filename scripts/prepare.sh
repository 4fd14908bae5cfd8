# Sourced by the scripts that build: installs the Debian packages that are missing, also those of $more_packages.
set -eu
packages="g++ cmake ninja-build pkg-config ccache libgtest-dev
  libx11-dev libxcb1-dev libx11-xcb-dev libegl-dev libgles-dev libopenal-dev libmad0-dev libjpeg-dev
  libegl-mesa0 libgl1-mesa-dri xvfb ${more_packages:-}"
missing=""
for package in $packages; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing="$missing $package"
done
if [ -n "$missing" ]; then
  echo "Installing:$missing"
  root=""
  [ "$(id -u)" = 0 ] || root="sudo"
  $root apt-get update -q
  # shellcheck disable=SC2086
  $root env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends $missing
fi
