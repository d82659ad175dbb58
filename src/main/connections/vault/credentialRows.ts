import { and, asc, eq, gte, lt } from 'drizzle-orm';
import { keychain } from '#main/contracts/desktop.ts';
import { credentials, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('credential-vault');

/** Nothing secret is stored in the clear, so without the system's encryption nothing is stored at all. */
export class EncryptionUnavailableError extends Error {
  override readonly name = 'EncryptionUnavailableError';

  constructor() {
    super('OS encryption is not available — cannot store credentials securely');
  }
}

export function ensureEncryption(): void {
  if (!keychain.isEncryptionAvailable()) throw new EncryptionUnavailableError();
}

export function upsertCredentialRow(key: string, value: string): void {
  ensureEncryption();
  const encrypted = keychain.encryptString(value).toString('base64');
  const written = { encrypted, updatedAt: timestamp() };
  getDb()
    .insert(credentials)
    .values({ key, ...written })
    .onConflictDoUpdate({ target: credentials.key, set: written })
    .run();
}

/** The secret, or null when there is none that can be read. Never throws. */
export function readCredentialRow(key: string): string | null {
  try {
    const row = getDb().select().from(credentials).where(eq(credentials.key, key)).get();
    if (!row || !keychain.isEncryptionAvailable()) return null;
    return keychain.decryptString(Buffer.from(row.encrypted, 'base64'));
  } catch (error) {
    log.warn({ err: error, key }, 'Stored credential could not be read — treating it as missing');
    return null;
  }
}

export function deleteCredentialRow(key: string): void {
  getDb().delete(credentials).where(eq(credentials.key, key)).run();
}

/** The keys under a prefix that ends in a colon, in order. */
export function credentialKeysUnder(prefix: `${string}:`): string[] {
  return getDb()
    .select({ key: credentials.key })
    .from(credentials)
    .where(isUnder(prefix))
    .orderBy(asc(credentials.key))
    .all()
    .map((row) => row.key);
}

export function deleteCredentialRowsUnder(prefix: `${string}:`): void {
  getDb().delete(credentials).where(isUnder(prefix)).run();
}

/**
 * A range in place of LIKE, which would ignore letter case and read wildcards in a name. Everything
 * that begins with "x:" stands between "x:" and "x;", the character after the colon.
 */
function isUnder(prefix: `${string}:`) {
  return and(gte(credentials.key, prefix), lt(credentials.key, `${prefix.slice(0, -1)};`));
}

let lastRead: { stored: string; values: ReadonlyMap<string, string> } | undefined;

/** Every secret that can be read, by its key, for masking. The same map for as long as nothing has changed. */
export function readAllCredentialRows(): ReadonlyMap<string, string> {
  const rows = getDb().select().from(credentials).all();
  const isOpen = rows.length > 0 && keychain.isEncryptionAvailable();
  const stored = isOpen ? rows.map(({ key, encrypted }) => key + encrypted).join() : '';
  if (lastRead?.stored === stored) return lastRead.values;
  const values = new Map<string, string>();
  for (const { key } of isOpen ? rows : []) {
    const value = readCredentialRow(key);
    if (value) values.set(key, value);
  }
  lastRead = { stored, values };
  return values;
}
