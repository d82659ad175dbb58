import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ConnectionConfigSchema, type ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { NeedsOwnerError } from './errors/errorFacts.ts';
import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import {
  deleteConnectionCredential,
  getConnectionCredential,
  storeConnectionCredential,
} from '../vault/connectionCredentials.ts';
import { ensureEncryption } from '../vault/credentialRows.ts';
import { replaceInAddress, replaceInArguments, replaceInCommand } from './secrets/secretParts.ts';

const log = createLogger('connection-config');

/** Stands in the stored configuration for a value that only the vault holds. */
export const STORED_SECRET = '{{stored}}';

const ENV_KEY = '__config_env__';
const HEADERS_KEY = '__config_headers__';
const PARTS_KEY = '__config_parts__';

/** Stands for a key inside an argument or an address. Its number goes with it when the owner moves it. */
const STORED_PART = /\{\{stored-(\d+)\}\}/g;
const storedPart = (number: string) => `{{stored-${number}}}`;

type Values = Record<string, string>;

/** A value that the configuration refers to is not in the vault, or can't be read now. */
export class MissingConfigSecretError extends NeedsOwnerError {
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
  const filled = fillParts(connectionId, config);
  if (refersToParts(filled)) {
    throw new MissingConfigSecretError([
      filled.transport === 'stdio' ? 'a key in its arguments' : 'a key in its address',
    ]);
  }
  return withValues(filled, (values, key) => fill(connectionId, key, values));
}

/**
 * Moves the values of environment and headers, and the keys in arguments and address, into the vault and gives
 * back what may be stored with the connection. Whoever writes `connections.config` writes this. A value that
 * is itself such a reference keeps what is stored for it.
 */
export function sealConnectionConfig(connectionId: string, config: ConnectionConfig): ConnectionConfig {
  // Behind a locked keychain the stored values would seem to be gone, and be deleted.
  if (JSON.stringify(config).includes('{{stored')) ensureEncryption();
  const { rest, parts } = takeParts(fillParts(connectionId, config));
  store(connectionId, PARTS_KEY, parts);
  if (config.transport !== 'stdio') store(connectionId, ENV_KEY, {});
  if (config.transport !== 'http') store(connectionId, HEADERS_KEY, {});
  return withValues(rest, (values, key) => seal(connectionId, key, values));
}

/** A configuration as it would be stored, without storing anything: older rows may hold keys in the clear. */
export const concealConfig = (config: ConnectionConfig): ConnectionConfig =>
  replaceValues(takeParts(config).rest, STORED_SECRET);

/** A configuration that is empty wherever a key stands. */
export const withoutSecrets = (config: ConnectionConfig): ConnectionConfig =>
  withTexts(replaceValues(takeParts(config).rest, ''), (text) => text.replace(STORED_PART, ''));

/** Arguments and address with the keys that the vault has for them. */
export function fillParts(connectionId: string, config: ConnectionConfig): ConnectionConfig {
  if (!refersToParts(config)) return config;
  const parts = readStored(connectionId, PARTS_KEY);
  return withTexts(config, (text) =>
    text.replace(STORED_PART, (reference, number: string) => parts[number] ?? reference),
  );
}

const referencesIn = (config: ConnectionConfig): string[] =>
  JSON.stringify('url' in config ? config.url : 'args' in config ? [config.command, config.args] : []).match(
    STORED_PART,
  ) ?? [];

const refersToParts = (config: ConnectionConfig): boolean => referencesIn(config).length > 0;

function takeParts(config: ConnectionConfig): { rest: ConnectionConfig; parts: Values } {
  const parts: Values = {};
  const taken = referencesIn(config);
  let number = 0;
  const take = (part: string): string => {
    if (taken.some((reference) => part.includes(reference))) return part;
    do number++;
    while (taken.includes(storedPart(String(number))));
    parts[number] = part;
    return storedPart(String(number));
  };
  if (config.transport === 'stdio') {
    const command = replaceInCommand(config.command, take);
    return { rest: { ...config, command, args: replaceInArguments(config.args ?? [], take) }, parts };
  }
  // The catalog's own addresses are public, and are what its entries are known by.
  const isPublic = (url: string) => INTEGRATION_CATALOG.some(({ remoteUrl }) => remoteUrl === url);
  return { rest: withTexts(config, (url) => (isPublic(url) ? url : replaceInAddress(url, take))), parts };
}

function withTexts(config: ConnectionConfig, change: (text: string) => string): ConnectionConfig {
  if (config.transport === 'stdio')
    return {
      ...config,
      command: change(config.command),
      args: (config.args ?? []).map((text) => change(text)),
    };
  return 'url' in config ? { ...config, url: change(config.url) } : config;
}

function withValues(
  config: ConnectionConfig,
  change: (values: Values, key: string) => Values,
): ConnectionConfig {
  if (config.transport === 'stdio') return { ...config, env: change(config.env ?? {}, ENV_KEY) };
  return config.transport === 'http'
    ? { ...config, headers: change(config.headers ?? {}, HEADERS_KEY) }
    : config;
}

const replaceValues = (config: ConnectionConfig, text: string): ConnectionConfig =>
  withValues(config, (values) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value && text])),
  );

function seal(connectionId: string, key: string, values: Values): Values {
  const stored = readStored(connectionId, key);
  const secrets: Values = {};
  const sealed: Values = {};
  for (const [name, value] of Object.entries(values)) {
    const secret = value === STORED_SECRET ? stored[name] : value;
    if (secret) secrets[name] = secret;
    sealed[name] = value && STORED_SECRET;
  }
  store(connectionId, key, secrets);
  return sealed;
}

function store(connectionId: string, key: string, secrets: Values): void {
  if (Object.keys(secrets).length > 0) storeConnectionCredential(connectionId, key, JSON.stringify(secrets));
  else deleteConnectionCredential(connectionId, key);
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
