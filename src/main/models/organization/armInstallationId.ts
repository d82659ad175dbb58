import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';

const FILE = 'org-arm-installation.json';
const IdentitySchema = z.strictObject({ version: z.literal(1), id: z.uuid() });

/** Under this id the installation reports; made when it is first asked for. */
export function armInstallationId(userDataDir: string): string {
  const path = join(userDataDir, FILE);
  const known = readIdentity(path);
  if (known) return known;
  const identity = { version: 1, id: randomUUID() };
  try {
    writeFileSync(path, JSON.stringify(identity), { flag: 'wx', mode: 0o600 });
    return identity.id;
  } catch (error) {
    // Somebody else was faster: there is one identity.
    const theirs = readIdentity(path);
    if (theirs) return theirs;
    throw error;
  }
}

/** Null while there is none. */
function readIdentity(path: string): string | null {
  if (!existsSync(path)) return null;
  try {
    return IdentitySchema.parse(JSON.parse(readFileSync(path, 'utf8'))).id;
  } catch (cause) {
    throw new Error('Reporting installation identity is invalid. Reconnect from a fresh installation.', {
      cause,
    });
  }
}
