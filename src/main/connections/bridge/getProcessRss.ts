import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** The memory that a process holds, in bytes; null when the system does not tell. */
export async function getProcessRss(pid: number): Promise<number | null> {
  try {
    const isWindows = process.platform === 'win32';
    const { stdout } = isWindows
      ? await run('powershell', ['-NoProfile', '-Command', `(Get-Process -Id ${Number(pid)}).WorkingSet64`], {
          timeout: 5000,
          windowsHide: true,
        })
      : await run('ps', ['-p', String(pid), '-o', 'rss='], { timeout: 3000 });
    const value = Number.parseInt(stdout, 10);
    if (Number.isNaN(value)) return null;
    return isWindows ? value : value * 1024;
  } catch {
    return null;
  }
}
