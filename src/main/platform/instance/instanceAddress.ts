import { randomUUID } from 'node:crypto';
import { mkdtemp, readFile, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { isRecord, textOf } from '#shared/isRecord.ts';

/** Where the running instance listens, and the word that a start of the same owner knows. */
export interface InstanceAddress {
  socket: string;
  token: string;
}

/** A socket's whole path may have little more than a hundred characters. */
const LONGEST_PARENT = 70;

const addressPath = (folder: string): string => join(folder, 'instance.json');

/** A new socket in a folder that only this user can enter, or a named pipe on Windows. */
export async function newInstanceAddress(folder: string): Promise<InstanceAddress> {
  const token = randomUUID();
  if (process.platform === 'win32') return { socket: `\\\\.\\pipe\\tavrin-${randomUUID()}`, token };
  // The temporary folder comes second, because systems clear it of what looks old.
  const parent = [folder, tmpdir()].find((path) => path.length <= LONGEST_PARENT) ?? '/tmp';
  return { socket: join(await mkdtemp(join(parent, 'tavrin-')), 'instance'), token };
}

/** Null when no instance has written one, or something unreadable stands there. */
export async function readInstanceAddress(folder: string): Promise<InstanceAddress | null> {
  try {
    const written: unknown = JSON.parse(await readFile(addressPath(folder), 'utf8'));
    if (!isRecord(written)) return null;
    const [socket, token] = [textOf(written.socket), textOf(written.token)];
    return socket && token ? { socket, token } : null;
  } catch {
    return null;
  }
}

export async function writeInstanceAddress(folder: string, address: InstanceAddress): Promise<void> {
  const unfinished = `${addressPath(folder)}.${process.pid}`;
  await writeFile(unfinished, JSON.stringify(address), { mode: 0o600 });
  await rename(unfinished, addressPath(folder));
}

/** Removes the socket of an instance that ended; never more than it and its own, then empty folder. */
export async function removeSocket({ socket }: InstanceAddress): Promise<void> {
  if (process.platform === 'win32') return;
  await rm(socket, { force: true });
  await rmdir(dirname(socket)).catch(() => {});
}
