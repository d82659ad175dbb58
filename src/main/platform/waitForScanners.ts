import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as sleep } from 'node:timers/promises';

const HELD = new Set(['EACCES', 'EBUSY', 'EPERM']);
const PAUSES_MS = [10, 20, 40, 80, 150, 300, 600, 800];

const isHeld = (error: unknown): boolean => HELD.has((error as NodeJS.ErrnoException).code ?? '');

/**
 * On Windows a virus scanner reads each new file for a moment, in which nothing can be renamed to or from it. Most of
 * what Tavrin keeps is written beside the old file and then takes its place, so every renaming here waits for it.
 */
export function waitForScanners(): void {
  const { renameSync } = fs;
  const { rename } = fs.promises;
  fs.renameSync = (from, to) => {
    for (const pause of PAUSES_MS) {
      try {
        return renameSync(from, to);
      } catch (error) {
        if (!isHeld(error)) throw error;
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
      }
    }
    renameSync(from, to);
  };
  fs.promises.rename = async (from, to) => {
    for (const pause of PAUSES_MS) {
      try {
        return await rename(from, to);
      } catch (error) {
        if (!isHeld(error)) throw error;
        await sleep(pause);
      }
    }
    await rename(from, to);
  };
  syncBuiltinESMExports();
}
