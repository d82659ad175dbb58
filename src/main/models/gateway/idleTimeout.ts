/** Silence that means a stalled call. A tool call of 8192 tokens arrives as one chunk and takes a while. */
const IDLE_TIMEOUT_MS = 240_000;

/** With this reason callers abort a call that stayed idle. */
export const LLM_STREAM_IDLE_ABORT_REASON = 'llm-stream-idle-timeout';

export class LlmStreamIdleTimeoutError extends Error {
  override readonly name = 'LlmStreamIdleTimeoutError';
  readonly idleMs: number;

  constructor(idleMs: number) {
    super(`The AI provider sent nothing for ${Math.round(idleMs / 1000)} seconds. Try again.`);
    this.idleMs = idleMs;
  }
}

export function getLlmStreamIdleTimeoutMs(): number {
  return IDLE_TIMEOUT_MS;
}

/** Passes a stream on, and fails when `idleMs` go by without a chunk. */
export async function* withLlmStreamIdleTimeout<Chunk>(
  source: Iterable<Chunk> | AsyncIterable<Chunk>,
  idleMs: number,
  onTimeout: () => void,
): AsyncGenerator<Chunk> {
  const iterator =
    Symbol.asyncIterator in source ? source[Symbol.asyncIterator]() : source[Symbol.iterator]();
  try {
    for (;;) {
      const next = Promise.resolve(iterator.next());
      const result = await settledWithin(next, idleMs);
      if (!result) {
        next.catch(() => {});
        onTimeout();
        throw new LlmStreamIdleTimeoutError(idleMs);
      }
      if (result.done) return;
      yield result.value;
    }
  } finally {
    // Not awaited: a stalled source answers this only once it has been aborted.
    Promise.resolve(iterator.return?.()).catch(() => {});
  }
}

async function settledWithin<Value>(promise: Promise<Value>, ms: number): Promise<Value | null> {
  let timer: NodeJS.Timeout | undefined;
  const silence = new Promise<null>((resolve) => {
    timer = setTimeout(resolve, ms, null);
  });
  try {
    return await Promise.race([promise, silence]);
  } finally {
    clearTimeout(timer);
  }
}
