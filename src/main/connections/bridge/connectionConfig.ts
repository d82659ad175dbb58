import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ConnectionConfigSchema, type ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import {
  deleteConnectionCredential,
  getConnectionCredential,
  storeConnectionCredential,
} from '../vault/connectionCredentials.ts';

const log = createLogger('connection-config');

/** Stands in the stored configuration for a value that only the vault holds. */
export const STORED_SECRET = '{{stored}}';

const ENV_KEY = '__config_env__';
const HEADERS_KEY = '__config_headers__';

type Values = Record<string, string>;

/** A value that the configuration refers to is not in the vault, or can't be read now. */
export class MissingConfigSecretError extends Error {
  override readonly name = 'MissingConfigSecretError';

  constructor(names: string[]) {
    super(
      `A value that this connection needs could not be read (${names.join(', ')}). ` +
        'Unlock the keychain of this computer, or enter it again in the connection.',
    );
  }
}

/**
 * The configuration of a connection with its secrets filled in; null without one that can be read.
 * Never hand it to the window or the log.
 */
export function readConnectionConfig(connectionId: string): ConnectionConfig | null {
  const row = getDb()
    .select({ config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  if (!row) return null;
  const config = ConnectionConfigSchema.safeParse(row.config);
  if (config.success) return fillConnectionConfig(connectionId, config.data);
  log.warn({ connectionId }, 'Stored connection configuration could not be read');
  return null;
}

/** Puts the stored values in the places that refer to them. Values written out are left as they are. */
export function fillConnectionConfig(connectionId: string, config: ConnectionConfig): ConnectionConfig {
  switch (config.transport) {
    case 'stdio':
      return { ...config, env: fill(connectionId, ENV_KEY, config.env) };
    case 'http':
      return { ...config, headers: fill(connectionId, HEADERS_KEY, config.headers) };
    case 'remote':
    case 'builtin':
      return config;
  }
}

/**
 * Moves the values of environment and headers into the vault and gives back what may be stored with the
 * connection. Whoever writes `connections.config` writes this. A value that is itself such a reference
 * keeps what is stored under its name.
 */
export function sealConnectionConfig(connectionId: string, config: ConnectionConfig): ConnectionConfig {
  const env = config.transport === 'stdio' ? config.env : {};
  const headers = config.transport === 'http' ? config.headers : {};
  const sealedEnv = seal(connectionId, ENV_KEY, env);
  const sealedHeaders = seal(connectionId, HEADERS_KEY, headers);
  switch (config.transport) {
    case 'stdio':
      return { ...config, env: sealedEnv };
    case 'http':
      return { ...config, headers: sealedHeaders };
    case 'remote':
    case 'builtin':
      return config;
  }
}

/** A configuration with the same text for every value of environment and headers, which are keys as a rule. */
export function replaceValues(config: ConnectionConfig, text: string): ConnectionConfig {
  const replace = (values: Values = {}) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value && text]));
  switch (config.transport) {
    case 'stdio':
      return { ...config, env: replace(config.env) };
    case 'http':
      return { ...config, headers: replace(config.headers) };
    case 'remote':
    case 'builtin':
      return config;
  }
}

function seal(connectionId: string, key: string, values: Values): Values {
  const stored = readStored(connectionId, key);
  const secrets: Values = {};
  const sealed: Values = {};
  for (const [name, value] of Object.entries(values)) {
    const secret = value === STORED_SECRET ? stored[name] : value;
    if (secret) secrets[name] = secret;
    sealed[name] = value && STORED_SECRET;
  }
  if (Object.keys(secrets).length > 0) {
    storeConnectionCredential(connectionId, key, JSON.stringify(secrets));
  } else {
    deleteConnectionCredential(connectionId, key);
  }
  return sealed;
}

function fill(connectionId: string, key: string, values: Values): Values {
  if (!Object.values(values).includes(STORED_SECRET)) return values;
  const stored = readStored(connectionId, key);
  const missing: string[] = [];
  const filled = Object.entries(values).map(([name, value]): [string, string] => {
    if (value !== STORED_SECRET) return [name, value];
    const secret = stored[name];
    if (secret === undefined) missing.push(name);
    return [name, secret ?? ''];
  });
  if (missing.length > 0) throw new MissingConfigSecretError(missing);
  return Object.fromEntries(filled);
}

function readStored(connectionId: string, key: string): Values {
  const text = getConnectionCredential(connectionId, key);
  return text ? (JSON.parse(text) as Values) : {};
}
