import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';

const run = promisify(execFile);
const GIT_TIMEOUT_MS = 5000;

/** Where a folder's repository comes from and where it begins. */
export interface GitLocation {
  url: string | null;
  root: string | null;
}

/** A worktree that coding agents made may be gone, the repository that it belonged to is not. */
const candidateFolders = (folder: string): string[] => [
  ...new Set([folder, folder.replace(/[\\/](\.claude[\\/]worktrees|\.worktrees)[\\/].*$/, '')]),
];

export async function gitLocation(folder: string): Promise<GitLocation> {
  for (const candidate of candidateFolders(folder).filter(existsSync)) {
    const [url, root] = await Promise.all([
      git(candidate, 'config', '--get', 'remote.origin.url'),
      git(candidate, 'rev-parse', '--show-toplevel'),
    ]);
    if (url || root) return { url: withoutSignIn(url), root };
  }
  return { url: null, root: null };
}

async function git(folder: string, ...command: string[]): Promise<string | null> {
  try {
    // A monitor that the repository names must not be started by a look at it.
    const args = ['-c', 'core.fsmonitor=false', '-C', folder, ...command];
    const { stdout } = await run('git', args, { timeout: GIT_TIMEOUT_MS, windowsHide: true });
    return stdout.trim() || null;
  } catch {
    return null;
  }
}

/** An address of the web may carry an access token, which has no place in what is kept of it. */
export const withoutSignIn = (address: string | null): string | null =>
  address?.replace(/^(\w+:\/\/)[^/]*@/, '$1') ?? null;

/** Who a repository belongs to: the host, a slash and the owner, in lower case. Null for any other address. */
export function ownerOf(address: string | null): string | null {
  const trimmed = address?.trim() ?? '';
  // user@host:owner/repository
  const [, host, owner] = /^[^\s@/]+@([^\s:/]+):\/?([^\s/]+)\/\S+$/.exec(trimmed) ?? [];
  if (host && owner) return `${host}/${owner}`.toLowerCase();
  const url = URL.parse(trimmed);
  const first = url?.pathname.split('/').find(Boolean);
  return url?.hostname && first ? `${url.hostname}/${first}`.toLowerCase() : null;
}

/** The owner of the repository that a log's work was done in; null when it was done in none. */
export const ownerOfWork = (
  { cwd, remoteUrl }: { cwd: string | null; remoteUrl: string | null },
  locations: ReadonlyMap<string, GitLocation>,
): string | null => ownerOf(remoteUrl ?? locations.get(cwd ?? '')?.url ?? null);
