import type { Readable, Writable } from 'node:stream';
import { Connection } from 'puppeteer-core/internal/cdp/Connection.js';
import { PipeTransport } from 'puppeteer-core/internal/node/PipeTransport.js';

// Only the protocol's client: the whole library takes a fifth of a second to load, which every start
// of Tavrin would wait for.
export type { Connection, PipeTransport };
export type { CDPSession } from 'puppeteer-core/internal/api/CDPSession.js';
export type { Protocol } from 'puppeteer-core';

/** Speaks with a browser over the two ends of its pipe. */
export function connect(
  input: Writable,
  output: Readable,
): { connection: Connection; transport: PipeTransport } {
  const noLogger = undefined as never;
  const transport = new PipeTransport(input, output, noLogger);
  const connection = new Connection(
    '',
    transport,
    undefined,
    undefined,
    undefined,
    undefined as never,
    noLogger,
  );
  return { connection, transport };
}
