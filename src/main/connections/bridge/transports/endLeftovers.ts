import { spawn } from 'node:child_process';

/**
 * Waits until its input closes, then ends what is left of a program and of what that has started. The list
 * is made first: the children of a package runner have no parent any more once it has ended.
 */
const GUARD = `
read -r _
kill -0 "$1" 2>/dev/null || exit 0
all=$(ps -Ao pid=,ppid= 2>/dev/null | awk -v root="$1" '
  { parent[$1] = $2 }
  END { for (pid in parent) { at = pid; while (at in parent && at != root) at = parent[at]; if (at == root) print pid } }')
sleep 2; kill -TERM "$1" $all 2>/dev/null
sleep 2; kill -KILL "$1" $all 2>/dev/null`;

/**
 * Ends a program and its children when they go on a while after this process or thread has ended, or the
 * returned function was called. Closing their input tells them to end, but not every one listens.
 */
export function endLeftovers(pid: number): () => void {
  // There the system ends the children of every process with it.
  if (process.platform === 'win32') return () => {};
  const guard = spawn('/bin/sh', ['-c', GUARD, 'tavrin-guard', String(pid)], {
    cwd: '/',
    stdio: ['pipe', 'ignore', 'ignore'],
    // It must outlive this process, also when a terminal ends that with all that it started.
    detached: true,
  });
  // Without a shell the program is left to itself.
  guard.on('error', () => {});
  guard.stdin.on('error', () => {});
  guard.unref();
  return () => guard.stdin.end();
}
