#!/bin/sh
# The plain shell, but it reads no start-up files to tell which variables it gives to a program.
case "$*" in
  *" -c /usr/bin/env "*) exec /usr/bin/env ;;
  *) exec /bin/sh "$@" ;;
esac
