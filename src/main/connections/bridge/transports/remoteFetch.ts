import { AsyncLocalStorage } from 'node:async_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { MAX_ANSWER_BYTES, MAX_UNASKED_BYTES_PER_MINUTE } from '../limits.ts';
import type { FloodGate } from './floodGate.ts';

/** The request, or else the session, for which the client library fetches. */
export interface Exchange {
  /** Aborted when nobody listens any more. */
  over: AbortSignal;
  gate: FloodGate;
  /** The server said too much. */
  fail(error: Error): void;
}

/** The library hands nothing of a request to its fetch, and knows only one signal for the whole session. */
export const currentExchange = new AsyncLocalStorage<Exchange>();

const EVENT_STREAM = 'text/event-stream';
/** Of one stream, while its messages are being dropped. */
const MAX_DIRECTIONS = 10;

/** The system's fetch, with answers that have an end and with failures that say why. */
export const remoteFetch: FetchLike = async (url, init) => {
  // Not the steps of a sign-in: a renewal that is broken off loses its new token.
  const isMessage = new Headers(init?.headers).get('accept')?.includes(EVENT_STREAM);
  const exchange = isMessage ? currentExchange.getStore() : undefined;
  const signal = AbortSignal.any([init?.signal, exchange?.over].filter((given) => given != null));
  try {
    const isStanding = (init?.method ?? 'GET') === 'GET';
    return limited(await fetch(url, { ...init, signal }), exchange, isStanding);
  } catch (error) {
    // The library takes a TypeError for a browser that forbids the request, and goes on as if it had an answer.
    if (!(error instanceof TypeError)) throw error;
    const { code = '', message = '' } = (error.cause ?? {}) as { code?: string; message?: string };
    const reason = message.includes(code) ? message : `${code} ${message}`.trim();
    throw new Error(reason || error.message, { cause: error });
  }
};

function limited(response: Response, exchange: Exchange | undefined, isStanding: boolean): Response {
  const { body, headers, ok, url, redirected } = response;
  if (!body) return response;
  const tooMuch = (): never => {
    const error = new Error(
      'The server sent more than can be read, so its answer was broken off. Ask for less.',
    );
    exchange?.fail(error);
    throw error;
  };
  // The library reads the standing stream as events, whatever type the server gives it.
  const isEvents =
    ok && exchange && (isStanding || /^\s*text\/event-stream/i.test(headers.get('content-type') ?? ''));
  const limit = isEvents
    ? limitEvents(exchange.gate, tooMuch)
    : limitBytes(ok ? exchange?.gate : undefined, tooMuch);
  return Object.defineProperties(new Response(body.pipeThrough(limit), response), {
    url: { value: url },
    redirected: { value: redirected },
  });
}

function limitBytes(
  gate: FloodGate | undefined,
  tooMuch: () => never,
): TransformStream<Uint8Array, Uint8Array> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  return new TransformStream({
    transform(chunk) {
      size += chunk.length;
      if (size > MAX_ANSWER_BYTES) tooMuch();
      chunks.push(chunk);
    },
    flush(stream) {
      const text = new TextDecoder().decode(Buffer.concat(chunks));
      if (!gate || !/^\s*\[/.test(text)) return stream.enqueue(Buffer.from(text));
      // A flood may come as one list, too.
      const passed = (JSON.parse(text) as unknown[]).filter(
        (message) => gate.isAwaited(message) || gate.hasRoom(),
      );
      stream.enqueue(Buffer.from(JSON.stringify(passed)));
    },
  });
}

/** A stream may last for days, so it is each event that has a limit, and what comes unasked in a minute. */
function limitEvents(gate: FloodGate, tooMuch: () => never): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder();
  let begun = '';
  let edge = '';
  let unasked = 0;
  let directions = 0;
  let countedSince = performance.now();

  function admits(event: string): boolean {
    if (gate.isAwaited(answerIn(event))) return true;
    unasked += event.length + 2;
    if (gate.hasRoom(event.length)) return true;
    // An event without a message tells where to send, or where to go on after a break. A few are enough.
    return event.length < 2000 && /^(retry:|event: ?endpoint)/m.test(event) && directions++ < MAX_DIRECTIONS;
  }

  return new TransformStream({
    async transform(chunk, stream) {
      if (performance.now() - countedSince > 60_000) [unasked, countedSince] = [0, performance.now()];
      const text = edge + decoder.decode(chunk, { stream: true });
      // The last line break may be the first half of an event's end, or of a line's.
      edge = /(?:\r\n|\n)?\r$|\r?\n$/.exec(text.slice(-3))?.[0] ?? '';
      const events = text.replace(/\r\n?/g, '\n').split('\n\n');
      const rest = events.pop() ?? '';
      if (rest === '') edge = '';
      let passed = '';
      for (const end of events) {
        const event = begun + end;
        begun = '';
        if (event.length > MAX_ANSWER_BYTES) tooMuch();
        if (admits(event)) passed += `${event}\n\n`;
      }
      begun += edge ? rest.replace(/\n$/, '') : rest;
      if (passed) stream.enqueue(Buffer.from(passed));
      if (begun.length > MAX_ANSWER_BYTES || unasked > MAX_UNASKED_BYTES_PER_MINUTE) tooMuch();
      // Pieces that have arrived already would follow each other without a pause.
      await nextTurn();
    },
  });
}

function answerIn(event: string): unknown {
  if (!event.includes('"result"') && !event.includes('"error"')) return null;
  const lines = event.split('\n').filter((line) => line.startsWith('data:'));
  try {
    return JSON.parse(lines.map((line) => line.slice('data:'.length)).join('\n'));
  } catch {
    return null;
  }
}
