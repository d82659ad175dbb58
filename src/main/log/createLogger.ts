import { hostname } from 'node:os';
import type { LogStream } from './consoleStream.ts';
import { recordToLine } from './recordToLine.ts';
import { createStreams } from './streams.ts';

const LEVELS = { trace: 10, debug: 20, info: 30, warn: 40, error: 50, fatal: 60, silent: Infinity };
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
