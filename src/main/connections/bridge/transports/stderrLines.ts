import type { Readable } from 'node:stream';
import { createLogger } from '#main/log/index.ts';
import { REFRESH_TOKEN_KEY } from '../../catalog/accountTemplates.ts';
import { storeConnectionCredential } from '../../vault/connectionCredentials.ts';
import type { BridgeState } from '../bridgeState.ts';
import { redactSecrets } from '../errors/redactSecrets.ts';
import { MAX_STDERR_LINE, STDERR_KEPT_PER_LINE, STDERR_TAIL_LINES } from '../limits.ts';
import { ConnectionSecrets } from '../secrets/ConnectionSecrets.ts';
import { ROTATION_PREFIX } from './stderrGate.ts';

const log = createLogger('mcp-stderr');

/** Reads what a local server writes to its standard error, line by line. */
export function attachStderrInterceptor(
  state: BridgeState,
  stderr: Readable,
  connectionId: string,
  secrets = new ConnectionSecrets(connectionId),
): void {
  state.stderrTail.delete(connectionId);
  let line = '';
  let isCut = false;
  const append = (text: string) => {
    const room = MAX_STDERR_LINE - line.length;
    isCut ||= text.length > room;
    line += text.slice(0, room);
  };

  stderr.setEncoding('utf8');
  stderr.on('data', (chunk: string) => {
    const [first = '', ...rest] = chunk.split('\n');
    append(first);
    for (const next of rest) {
      readLine(state, connectionId, line.trimEnd(), isCut, secrets);
      line = '';
      isCut = false;
      append(next);
    }
  });
  stderr.on('error', (err) => log.warn({ err, connectionId }, 'mcp child stderr stream error'));
}

function readLine(
  state: BridgeState,
  connectionId: string,
  line: string,
  isCut: boolean,
  secrets: ConnectionSecrets,
): void {
  if (line === '') return;
  if (line.startsWith(ROTATION_PREFIX)) {
    const token = line.slice(ROTATION_PREFIX.length).trim();
    if (token && !isCut) storeRotatedToken(connectionId, token);
    return;
  }
  // Before it is shortened: half a secret would not be found.
  const kept = redactSecrets(secrets.mask().text(line).slice(0, STDERR_KEPT_PER_LINE));
  log.debug({ connectionId, line: kept }, 'mcp child stderr');
  recordStderrLine(state, connectionId, kept);
}

function storeRotatedToken(connectionId: string, token: string): void {
  try {
    storeConnectionCredential(connectionId, REFRESH_TOKEN_KEY, token);
    log.info({ connectionId }, 'Persisted rotated refresh token from child process');
  } catch (err) {
    log.warn({ err, connectionId }, 'Failed to persist rotated refresh token');
  }
}

/** npm begins with codes and names the trouble after them. */
const CODE_OF_NPM = /^npm (?:error|ERR!) (?:code|syscall|errno|path|command|type)\b/;

/**
 * Why a server did not start, from what it wrote: programs name the error first, and end with traces, versions and
 * where to read more.
 */
export function reasonIn(lines: readonly string[]): string | undefined {
  const told = lines.filter((line) => !CODE_OF_NPM.test(line));
  const first = told.findIndex((line) => /error[\s:]/i.test(line));
  if (first === -1) return told.at(-1);
  const line = told[first] ?? '';
  // Node names the cause of a failed request in a line of its own, and npm as a code: neither says what to do.
  const host =
    /fetch failed|getaddrinfo/.test(line) && /getaddrinfo \w+ ([\w.-]+)/.exec(told.join('\n'))?.[1];
  if (host) return `${host} could not be found. Check your internet connection, and the address.`;
  return line.endsWith(':') ? `${line} ${told[first + 1]?.trim() ?? ''}`.trim() : line;
}

/** Keeps the last lines, to tell why a server did not start. */
export function recordStderrLine(state: BridgeState, connectionId: string, line: string): void {
  const tail = state.stderrTail.get(connectionId) ?? [];
  tail.push(line);
  if (tail.length > STDERR_TAIL_LINES) tail.shift();
  state.stderrTail.set(connectionId, tail);
}
