#!/usr/bin/env bash
# tests/postgres.sh COMMAND [ARGUMENT ...]: runs a command beside a PostgreSQL server of its own on localhost.
# The command finds the ODBC connection text in KX_TEST_ODBC. Without a server it runs all the same, and the
# tests that need one are skipped.
set -uo pipefail
unset "${!PG@}"  # what the user has set for other servers

folder= server=
stop() {
  [ -n "$server" ] && kill -INT "$server" 2>/dev/null && wait "$server"
  [ -n "$folder" ] && rm -rf "$folder"
}
trap stop EXIT
trap 'exit 130' INT TERM

absent() {
  echo "No PostgreSQL for the tests ($1): those that need it are skipped." >&2
  [ -f "$folder/log" ] && tail -n 5 "$folder/log" >&2
  return 1
}

start() {
  local programs driver port as=()
  programs=$(pg_config --bindir 2>/dev/null)
  [ -x "$programs/initdb" ] || programs=$(printf '%s\n' /usr/lib/postgresql/*/bin | sort -V | tail -n 1)
  [ -x "$programs/initdb" ] || { absent 'it is not installed'; return; }
  driver=$(printf '%s\n' /usr/lib/*/odbc/psqlodbcw.so | head -n 1)
  [ -f "$driver" ] || { absent 'its ODBC driver is not installed'; return; }

  folder=$(mktemp -d /tmp/kx-postgres.XXXXXX) || return  # TMPDIR may be closed to the server's user
  echo secret >"$folder/password"
  if [ "$(id -u)" -eq 0 ]; then  # the server refuses root
    as=(setpriv --reuid postgres --regid postgres --clear-groups)
    chown -R postgres "$folder" || { absent 'there is no user to run it'; return; }
  fi
  (cd "$folder" && "${as[@]}" "$programs/initdb" --pgdata=data --username=kx --pwfile=password \
    --auth=scram-sha-256 --encoding=UTF8 --locale=C --no-sync >log 2>&1) || { absent 'initdb failed'; return; }

  for port in $(shuf -i 20000-29999 -n 5); do
    (cd "$folder" && exec "${as[@]}" "$programs/postgres" -D data -p "$port" -k '' -h 127.0.0.1 \
      -c fsync=off -c full_page_writes=off -c synchronous_commit=off -c max_connections=50 >>log 2>&1) &
    server=$!
    while kill -0 "$server" 2>/dev/null; do
      if "$programs/pg_isready" -q -h 127.0.0.1 -p "$port" && grep -q 'ready to accept' "$folder/log"; then
        export KX_TEST_ODBC="Driver=$driver;Servername=127.0.0.1;Port=$port;Database=postgres"
        return 0
      fi
      sleep 0.05
    done
  done
  server=
  absent 'it did not start'
}

start
export ODBCSYSINI=${folder:-/nonexistent} ODBCINI=/dev/null  # nothing of this machine's own set-up
"$@"
