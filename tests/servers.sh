#!/usr/bin/env bash
# tests/servers.sh [--only postgres|mariadb] COMMAND [ARGUMENT ...]: runs a command beside database servers of its own,
# which listen on localhost and end with it. The command finds in its environment:
#
#   KX_TEST_POSTGRES, KX_TEST_MARIADB          the ODBC connection texts; the user is "kx", the password "secret"
#   KX_TEST_POSTGRES_PID, KX_TEST_MARIADB_PID  the servers' processes
#   KX_TEST_SQLITE_ODBC                        the connection text of SQLite's ODBC driver, but for ";Database=FILE"
#
# What isn't installed is left out, and the tests that need it are skipped.
set -uo pipefail
unset "${!PG@}" "${!MYSQL_@}" "${!MARIADB_@}" "${!KX_TEST_POSTGRES@}" "${!KX_TEST_MARIADB@}"  # those of other servers

wanted='postgres mariadb'
[ "${1:-}" = --only ] && wanted=$2 && shift 2

folder=$(mktemp -d /tmp/kx-servers.XXXXXX) || exit  # TMPDIR may be closed to the server's user
chmod 755 "$folder"
postgres= mariadb=
stop() {
  [ -n "$postgres" ] && kill -QUIT "$postgres" 2>/dev/null
  [ -n "$mariadb" ] && kill -KILL "$mariadb" 2>/dev/null  # nobody needs its files any more
  wait
  rm -rf "$folder"
} 2>/dev/null
trap stop EXIT
trap 'exit 130' INT TERM

absent() {  # SERVER REASON
  echo "No $1 for the tests ($2): those that need it are skipped." >&2
  [ -f "$folder/$1/log" ] && tail -n 5 "$folder/$1/log" >&2
  return 1
}

driver() { compgen -G "/usr/lib/*/odbc/$1" | head -n 1 | grep .; }
ports() { shuf -i 20000-29999 -n 5; }

# Waits until the log of a server has these words; fails when the server has ended.
await() {  # PROCESS LOG WORDS
  until grep -q "$3" "$2"; do
    kill -0 "$1" 2>/dev/null || return 1
    sleep 0.05
  done
}

start_postgres() {
  local programs driver port as=() place=$folder/postgres
  programs=$(pg_config --bindir 2>/dev/null)
  [ -x "$programs/initdb" ] || programs=$(printf '%s\n' /usr/lib/postgresql/*/bin | sort -V | tail -n 1)
  [ -x "$programs/initdb" ] && driver=$(driver psqlodbcw.so) || { absent postgres 'it is not installed'; return; }
  mkdir "$place" && echo secret >"$place/password"
  if [ "$(id -u)" -eq 0 ]; then  # the server refuses root
    as=(setpriv --reuid postgres --regid postgres --clear-groups)
    chown -R postgres "$place" || { absent postgres 'there is no user to run it'; return; }
  fi
  (cd "$place" && "${as[@]}" "$programs/initdb" --pgdata=data --username=kx --pwfile=password \
    --auth=scram-sha-256 --encoding=UTF8 --locale=C --no-sync >log 2>&1) || { absent postgres 'initdb failed'; return; }
  for port in $(ports); do
    (cd "$place" && exec "${as[@]}" "$programs/postgres" -D data -p "$port" -k '' -h 127.0.0.1 \
      -c fsync=off -c full_page_writes=off -c synchronous_commit=off -c max_connections=100 >>log 2>&1) &
    postgres=$!
    await $postgres "$place/log" 'ready to accept' || continue
    export KX_TEST_POSTGRES="Driver=$driver;Servername=127.0.0.1;Port=$port;Database=postgres"
    export KX_TEST_POSTGRES_PID=$postgres
    return
  done
  postgres=
  absent postgres 'it did not start'
}

start_mariadb() {
  local driver port place=$folder/mariadb
  [ -x /usr/sbin/mariadbd ] && driver=$(driver libmaodbc.so) || { absent mariadb 'it is not installed'; return; }
  mkdir "$place"
  local options=(--no-defaults --datadir="$place/data" --tmpdir="$place" --innodb-log-file-size=16M
    --innodb-flush-log-at-trx-commit=0 --innodb-doublewrite=0 --innodb-use-native-aio=0 --debug-no-sync)
  mariadb-install-db "${options[@]}" --skip-test-db --skip-name-resolve >"$place/log" 2>&1 ||
    { absent mariadb 'its tables could not be made'; return; }
  cat >"$place/start.sql" <<<"create database if not exists kx;
    grant all on *.* to kx@'127.0.0.1' identified by 'secret' with grant option;"
  for port in $(ports); do
    /usr/sbin/mariadbd "${options[@]}" --user="$(id -un)" --bind-address=127.0.0.1 --port="$port" \
      --socket="$place/socket" --skip-name-resolve --character-set-server=utf8mb4 --init-file="$place/start.sql" \
      >>"$place/log" 2>&1 &
    mariadb=$!
    await $mariadb "$place/log" 'ready for connections' || continue
    export KX_TEST_MARIADB="Driver=$driver;Server=127.0.0.1;Port=$port;Database=kx" KX_TEST_MARIADB_PID=$mariadb
    return
  done
  mariadb=
  absent mariadb 'it did not start'
}

for server in $wanted; do "start_$server"; done
sqlite=$(driver libsqlite3odbc.so) && export KX_TEST_SQLITE_ODBC="Driver=$sqlite"
export ODBCSYSINI=$folder ODBCINI=/dev/null  # nothing of this machine's own set-up
"$@"
