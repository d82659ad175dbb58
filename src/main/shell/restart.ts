import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { limitQuitting, runQuitCleanup } from './quit.ts';
import { START_AGAIN } from './updates/installedVersions.js';

const RESTART_LIMIT_MS = 60_000;

/** Stops everything. The start script then starts Tavrin again, with the newest files. */
export function restart(): void {
  const startAgain = () => process.exit(START_AGAIN);
  limitQuitting({ ms: RESTART_LIMIT_MS, onStalled: startAgain });
  void runQuitCleanup().finally(startAgain);
}

/**
 * Remembers the build that runs, and tells whether another has taken its place since, or other packages are wanted.
 * Parts of both do not go together, and Tavrin loads many of its own only when they are needed.
 */
export function watchBuild(program = process.argv[1] ?? ''): () => boolean {
  const dist = join(dirname(program), '..');
  const stamps = ['main', 'window'].map((name) => join(dist, name, '.built'));
  const packages = join(dist, '..', 'package-lock.json');
  const read = () =>
    [
      ...stamps.map((stamp) => (existsSync(stamp) ? readFileSync(stamp, 'utf8') : '')),
      statSync(packages, { throwIfNoEntry: false })?.mtimeMs,
    ].join();
  const running = read();
  return () => read() !== running;
}
