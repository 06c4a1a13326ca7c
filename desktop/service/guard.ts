import { spawn } from 'node:child_process'

/** Waits for a word from us. Hearing the pipe close instead, it ends the process it was given. */
const script = `
trap '' HUP INT TERM
read -r word && exit
kill -s TERM "$1"
for _ in 1 2 3 4 5 6 7 8 9 10; do
  sleep 0.3
  kill -s 0 "$1" || exit
done
kill -s KILL "$1"
`

/** A tiny shell that ends the process should this program die in whatever way. Returns its dismissal. */
export function guardProcess(pid: number): () => void {
  const guard = spawn('/bin/sh', ['-c', script, 'radarez-guard', String(pid)], {
    detached: true,
    env: { PATH: process.env.PATH },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {})
  guard.stdin.on('error', () => {})
  guard.unref()
  return () => guard.stdin.end('done\n')
}
