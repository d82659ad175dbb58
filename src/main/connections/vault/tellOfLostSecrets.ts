import { inArray } from 'drizzle-orm';
import { keychain } from '#main/contracts/desktop.ts';
import { connections, credentials, getDb, raiseDataNotice, withdrawDataNotice } from '#main/db/index.ts';
import { API_KEY_KEYS, API_KEY_PROVIDER_NAMES, API_KEY_PROVIDERS } from '#main/models/index.ts';
import { rfpSourceMeta } from '#shared/rfpSources.ts';
import { readCredentialRow } from './credentialRows.ts';

const LOST = 'secrets-lost';
const CLOSED = 'secrets-closed';

/**
 * On another computer, or with a keychain that was set up anew, nothing that was stored can be read. The owner is told
 * once what to enter again, instead of meeting it piece by piece when work fails.
 */
export function tellOfLostSecrets(): void {
  const keys = getDb().select({ key: credentials.key }).from(credentials).orderBy(credentials.key).all();
  if (keys.length > 0 && !keychain.isEncryptionAvailable()) return tellOfNoKeychain();
  withdrawDataNotice(CLOSED);
  const lost = keys.map(({ key }) => key).filter((key) => readCredentialRow(key) === null);
  const names = [...lostModelKeys(lost), ...lostConnections(lost), ...lostPasswords(lost)];
  if (names.length === 0) {
    withdrawDataNotice(LOST);
    return;
  }
  raiseDataNotice({
    id: LOST,
    title: 'Saved keys and passwords cannot be read any more',
    text: `This computer's keychain is not the one that they were stored with. Enter these again in Settings: ${names.join(', ')}.`,
  });
}

/** Everything then looks as if it had never been entered. */
function tellOfNoKeychain(): void {
  try {
    keychain.encryptString('');
  } catch (error) {
    raiseDataNotice({
      id: CLOSED,
      title: 'Saved keys and passwords cannot be read just now',
      text: `They are still there, so there is no need to enter them again. ${(error as Error).message}`,
    });
  }
}

const lostModelKeys = (lost: readonly string[]): string[] =>
  API_KEY_PROVIDERS.filter((provider) => lost.includes(API_KEY_KEYS[provider])).map(
    (provider) => `the ${API_KEY_PROVIDER_NAMES[provider]} key`,
  );

function lostConnections(lost: readonly string[]): string[] {
  const ids = lost.flatMap((key) => /^connection:([^:]+):/.exec(key)?.[1] ?? []);
  const found = getDb()
    .select({ name: connections.name })
    .from(connections)
    .where(inArray(connections.id, [...new Set(ids)]))
    .orderBy(connections.name)
    .all();
  return found.map(({ name }) => `the sign-in to ${name}`);
}

/** Of `named:<workspace>:<name>:<field>` the name, which may hold colons itself. */
function lostPasswords(lost: readonly string[]): string[] {
  const names = lost.flatMap((key) => /^named:[^:]+:(.+):[^:]+$/.exec(key)?.[1] ?? []);
  return [...new Set(names)].map((name) => {
    // The key of a data source is kept under its server's name and its own.
    const [, source] = /^mcp:[^:]+:(.+)$/.exec(name) ?? [];
    return source ? `the ${rfpSourceMeta(source).label} key` : `“${name}”`;
  });
}
