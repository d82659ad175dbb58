import { readlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** The browser's lock on a profile: a link that names the computer and the process. */
const LOCK = 'SingletonLock';

/**
 * Waits for the browser of a process that was killed, which ends a moment after it. A lock with another
 * computer's name was left when this one had that name: the browser would respect it for ever.
 */
export async function waitForProfile(profileDir: string, patienceMs = 3_000): Promise<void> {
  const deadline = performance.now() + patienceMs;
  while (performance.now() < deadline) {
    const holder = readLock(profileDir);
    if (holder === null) return;
    const at = holder.lastIndexOf('-');
    if (holder.slice(0, at) !== hostname()) return rm(join(profileDir, LOCK), { force: true });
    if (!isRunning(Number(holder.slice(at + 1)))) return;
    await sleep(50);
  }
}

/** At once, because a browser that may start should do so before the rest of Tavrin loads. */
function readLock(profileDir: string): string | null {
  try {
    return readlinkSync(join(profileDir, LOCK));
  } catch {
    return null;
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
