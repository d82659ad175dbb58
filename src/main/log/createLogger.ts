import { hostname } from 'node:os';
import type { LogStream } from './consoleStream.ts';
import { createStreams } from './streams.ts';

const LEVELS = { trace: 10, debug: 20, info: 30, warn: 40, error: 50, fatal: 60, silent: Infinity };

/** The end of a field's name, without dashes and underscores, that marks its value as a secret. */
const SECRET_FIELD =
  /(?:token|password|passphrase|secret|authorization|cookie|apikey|accesskey|secretkey|privatekey|masterkey|encryptionkey)$/i;

type Level = 'debug' | 'info' | 'warn' | 'error';

interface LogOperation {
  (message: string): void;
  /** An error goes under `err`; ids and counts under their own names. */
  (fields: object, message?: string): void;
}

export type Logger = Record<Level, LogOperation>;

type WriteRecord = (level: Level, module: string, fields: object, message: string | undefined) => void;

let applicationLogger: WriteRecord | undefined;

/** The logger of one module, by its kebab-case name. Costs nothing until it writes. */
export function createLogger(name: string): Logger {
  const operation =
    (level: Level): LogOperation =>
    (first: string | object, message?: string) => {
      applicationLogger ??= buildLogger(process.env.LOG_LEVEL, createStreams);
      if (typeof first === 'string') applicationLogger(level, name, {}, first);
      else applicationLogger(level, name, first instanceof Error ? { err: first } : first, message);
    };
  return {
    debug: operation('debug'),
    info: operation('info'),
    warn: operation('warn'),
    error: operation('error'),
  };
}

/** The one writer behind all module loggers. The streams are made for the first record that passes. */
export function buildLogger(lowest: string | undefined, openStreams: () => LogStream[]): WriteRecord {
  const threshold = LEVELS[lowest as keyof typeof LEVELS] ?? LEVELS.info;
  let streams: LogStream[] | undefined;
  const origin = { pid: process.pid, hostname: hostname() };
  return (level, module, fields, msg) => {
    if (LEVELS[level] < threshold) return;
    const line = recordToLine({ level, time: new Date().toISOString(), ...origin, module, msg }, fields);
    streams ??= openStreams();
    for (const stream of streams) {
      try {
        stream.write(line);
      } catch {
        // Logging never fails its caller.
      }
    }
  };
}

/** One JSON line, with the values of secret fields replaced at any depth. Never throws. */
function recordToLine(head: Record<string, unknown>, fields: object): string {
  // The head comes twice: first for its place in the line, then so that no field can replace it.
  const record = { ...head, ...fields, ...head };
  try {
    return `${JSON.stringify(record, createReplacer())}\n`;
  } catch (error) {
    return `${JSON.stringify({ ...head, unwritable: String(error) })}\n`;
  }
}

function createReplacer() {
  /** The objects around the value at hand, outermost first. */
  const parents: unknown[] = [];
  return function replace(this: unknown, key: string, value: unknown): unknown {
    while (parents.length > 0 && parents.at(-1) !== this) parents.pop();
    if (isSecret(key, value)) return '[REDACTED]';
    if (typeof value === 'bigint') return String(value);
    if (typeof value !== 'object' || value === null) return value;
    // Buffers have already been turned into a list of numbers here, so the original is asked for.
    const original: unknown = Reflect.get(Object(this), key);
    if (ArrayBuffer.isView(original)) return `[${original.byteLength} bytes]`;
    if (parents.includes(value)) return '[Circular]';
    const plain = value instanceof Error ? errorToObject(value) : value;
    parents.push(plain);
    return plain;
  };
}

function isSecret(key: string, value: unknown): boolean {
  const isEmpty = value == null || value === '' || typeof value === 'boolean';
  return !isEmpty && SECRET_FIELD.test(key.replaceAll(/[-_]/g, ''));
}

function errorToObject(error: Error): object {
  const { name, message, stack, cause } = error;
  const errors = error instanceof AggregateError ? { errors: error.errors } : {};
  const own = cause === undefined ? errors : { cause, ...errors };
  return Object.assign({ type: name, message, stack }, own, error);
}
