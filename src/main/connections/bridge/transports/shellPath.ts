import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { SHELL_PATH_TIMEOUT_MS } from '../limits.ts';
import { endLeftovers } from './endLeftovers.ts';

const log = createLogger('shell-path');

const UNGUARDED_MS = 2_000;

/** Around the value, because start-up files of shells print what they like. */
const MARKER = '__TAVRIN_SHELL_PATH__';

/** Once for each start of the application. */
let resolution: Promise<string | null> | undefined;
let shellPath: string | null = null;

/** What `resolveShellPath()` found, for those who cannot wait. */
export const resolvedShellPath = (): string | null => shellPath;

/**
 * The PATH of the owner's login shell. Started from the desktop, the application itself has a short one on
 * which the programs of package managers are missing. Null when the shell does not tell.
 */
export function resolveShellPath(): Promise<string | null> {
  resolution ??= findShellPath().then((path) => (shellPath = path));
  return resolution;
}

async function findShellPath(): Promise<string | null> {
  const cached = loadCacheSync();
  if (cached !== null) {
    log.info({ length: cached.length, source: 'cache' }, 'Resolved shell PATH from cache');
    void updateCache(cached);
    return cached;
  }
  const probed = await probeShellPath();
  if (probed === null) {
    log.warn('Could not resolve shell PATH');
    return null;
  }
  log.info({ length: probed.length, source: 'probe' }, 'Resolved shell PATH');
  writeCache(probed);
  return probed;
}

/** The value of this launch stays: a server must not see another PATH than the one before it. */
async function updateCache(cached: string): Promise<void> {
  const probed = await probeShellPath();
  if (probed === null || probed === cached) return;
  log.info('Shell PATH drifted; updating cache for next launch');
  writeCache(probed);
}

const currentShell = (): string =>
  process.platform === 'win32'
    ? 'cmd.exe'
    : process.env.SHELL || (process.platform === 'darwin' ? '/bin/zsh' : '/bin/sh');

export async function probeShellPath(): Promise<string | null> {
  const isWindows = process.platform === 'win32';
  const args = isWindows
    ? ['/u', '/c', `echo ${MARKER}%PATH%${MARKER}`]
    : ['-ilc', `printf '%s\\n' "${MARKER}""$PATH""${MARKER}"`];
  try {
    return await readBetweenMarkers(currentShell(), args);
  } catch (err) {
    log.warn({ err }, isWindows ? 'Windows PATH probe failed' : 'Shell PATH probe failed');
    return null;
  }
}

const BETWEEN_MARKERS = new RegExp(`${MARKER}([^\\r\\n]+?)${MARKER}`);

/** Does not wait for the shell's end: something that its start-up files began may keep it open. */
function readBetweenMarkers(shell: string, args: string[]): Promise<string | null> {
  return new Promise((resolve, reject) => {
    // In a session of its own the shell finds no terminal to wait for.
    const child = spawn(shell, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    let output = '';
    let endWithThisProcess = () => {};
    // Most shells answer before they would need another process to watch them.
    const guard = setTimeout(() => {
      if (child.pid !== undefined) endWithThisProcess = endLeftovers(child.pid);
    }, UNGUARDED_MS);
    const finish = (settle: () => void) => {
      clearTimeout(timer);
      clearTimeout(guard);
      child.stdout.destroy();
      endGroup(child.pid);
      endWithThisProcess();
      settle();
    };
    const timer = setTimeout(
      () => finish(() => reject(new Error('The shell did not answer in time'))),
      SHELL_PATH_TIMEOUT_MS,
    );
    // As `/u` makes it print on Windows, whose code page there loses umlauts, such as those in the owner's name.
    child.stdout.setEncoding(process.platform === 'win32' ? 'utf16le' : 'utf8').on('data', (text: string) => {
      output += text;
      const path = BETWEEN_MARKERS.exec(output)?.[1];
      if (path) finish(() => resolve(path));
    });
    child.on('error', (error) => finish(() => reject(error)));
    child.on('close', () => finish(() => resolve(null)));
  });
}

/** Gently: what start-up files were doing may hold a lock that every later shell would wait for. */
function endGroup(pid: number | undefined): void {
  if (pid === undefined) return;
  const group = process.platform === 'win32' ? pid : -pid;
  try {
    process.kill(group, 'SIGTERM');
    // An interactive shell takes no notice of the first.
    process.kill(group, 'SIGHUP');
  } catch {
    // It has ended by itself.
  }
}

const cacheFile = (): string => join(getAppConfig().userDataDir, 'shell-path.json');

/** The PATH that an earlier start found with the same shell. */
export function loadCacheSync(): string | null {
  try {
    const cache = JSON.parse(readFileSync(cacheFile(), 'utf8')) as Record<string, unknown>;
    const isCurrent = cache.shell === currentShell() && cache.platform === process.platform;
    return isCurrent && typeof cache.path === 'string' && cache.path !== '' ? cache.path : null;
  } catch {
    return null;
  }
}

export function writeCache(path: string): void {
  try {
    const record = { shell: currentShell(), platform: process.platform, path, savedAt: timestamp() };
    mkdirSync(dirname(cacheFile()), { recursive: true });
    writeFileSync(cacheFile(), JSON.stringify(record));
  } catch (err) {
    log.warn({ err }, 'Failed to write shell-path cache (non-fatal)');
  }
}
