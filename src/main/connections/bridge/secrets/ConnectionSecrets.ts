import { isDbAvailable } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { getConnectionCredential, storeConnectionCredential } from '../../vault/connectionCredentials.ts';
import { readAllCredentialRows } from '../../vault/credentialRows.ts';
import { SecretMask } from './secretMask.ts';
import {
  isSecretName,
  isSettingName,
  replaceInArguments,
  replaceInCommand,
  type ReplacePart,
  secretsIn,
} from './secretParts.ts';

const log = createLogger('connection-secrets');

const MARKER = '[REDACTED]';
/** A server remembers what it was sent for longer than a chat, a start, or the password itself lasts. */
const SENT_KEY = '__sent_secrets__';
const MAX_SENT = 200;

type Marked = [secret: string, marker: string];

/**
 * The secrets that one server could repeat: its own, every saved password, and whatever else of the vault it
 * was ever sent. None is forgotten while it runs, also when the vault has a newer one.
 */
export class ConnectionSecrets {
  private readonly connectionId: string;
  private readonly known = new Map<string, string>();
  /** Saved values that may be mere settings. They become secrets of this server by being sent to it. */
  private sendable: Marked[] = [];
  private rows: ReadonlyMap<string, string> | undefined;
  private built: SecretMask | undefined;

  constructor(connectionId: string) {
    this.connectionId = connectionId;
  }

  /** With the values filled in. */
  addConfig(config: ConnectionConfig): void {
    if ('url' in config) this.addValues({ url: config.url.trim() });
    if (config.transport === 'http') this.addValues(config.headers);
    if (config.transport !== 'stdio') return;
    this.addValues(config.env);
    const note: ReplacePart = (part, name) => {
      this.addValues({ [/^-[ku]$|^--user$/.test(name) ? 'key' : name]: part });
      return part;
    };
    replaceInCommand(config.command, note);
    replaceInArguments(config.args, note);
  }

  addValues(values: Readonly<Record<string, string>>): void {
    for (const [name, value] of Object.entries(values)) {
      for (const secret of secretsIn(name, value)) this.add([secret, MARKER]);
    }
  }

  /** Before the arguments of a call leave. */
  noteSent(params: unknown): void {
    this.readVault();
    const text = JSON.stringify(params) ?? '';
    const sent = this.sendable.filter(([value]) => text.includes(JSON.stringify(value).slice(1, -1)));
    if (sent.length === 0) return;
    for (const marked of sent) this.add(marked);
    try {
      const before = parseSent(getConnectionCredential(this.connectionId, SENT_KEY));
      const all = [...new Map([...before, ...sent])];
      if (all.length === before.length) return;
      storeConnectionCredential(this.connectionId, SENT_KEY, JSON.stringify(all.slice(-MAX_SENT)));
    } catch (err) {
      log.warn({ err, connectionId: this.connectionId }, 'What a server was sent could not be remembered');
    }
  }

  /** As of now. */
  mask(): SecretMask {
    this.readVault();
    return (this.built ??= new SecretMask(this.known));
  }

  private add([secret, marker]: Marked): void {
    if (this.known.has(secret)) return;
    this.known.set(secret, marker);
    this.built = undefined;
  }

  private readVault(): void {
    const rows = readRows();
    if (!rows || rows === this.rows) return;
    this.rows = rows;
    this.sendable = [];
    for (const [key, value] of rows) {
      const [kind, owner, ...rest] = key.split(':');
      const field = rest.pop() ?? owner ?? '';
      if (kind === 'connection') {
        if (owner === this.connectionId) this.readOwn(field, value);
      } else if (kind === 'named') {
        const label = `${rest.join(':')}.${field}`.replace(/["\\]/g, '');
        if (isSecretName(field)) this.add([value, `[REDACTED:${label}]`]);
        if (!isSettingName(field)) this.sendable.push([value, `[REDACTED:${label}]`]);
      } else if (isSecretName(field)) {
        this.sendable.push([value, MARKER]);
      }
    }
  }

  private readOwn(field: string, value: string): void {
    if (field === SENT_KEY) for (const marked of parseSent(value)) this.add(marked);
    // The configuration's values come with their names through addConfig.
    else if (!field.startsWith('__config_'))
      this.addValues(field.startsWith('__') ? keysOf(field, value) : { [field]: value });
  }
}

/** Never fails: a call that was made must not look failed. A server may also outlast the database. */
function readRows(): ReadonlyMap<string, string> | undefined {
  try {
    return isDbAvailable() ? readAllCredentialRows() : undefined;
  } catch (err) {
    log.warn({ err }, 'The vault could not be read — masking what is known so far');
    return undefined;
  }
}

const parseSent = (text: string | null): Marked[] => JSON.parse(text ?? '[]') as Marked[];

/** What a sign-in keeps is mostly no secret: scopes, addresses, the client's name. */
function keysOf(field: string, value: string): Record<string, string> {
  if (!value.startsWith('{')) return isSecretName(field) ? { [field]: value } : {};
  const texts = [...value.matchAll(/"(\w+(?:_token|_secret))":("(?:[^"\\]|\\.)*")/g)];
  return Object.fromEntries(texts.map(([, name = '', text = '""']) => [name, JSON.parse(text) as string]));
}
