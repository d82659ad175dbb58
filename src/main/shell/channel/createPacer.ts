/** The page draws once in this time, in milliseconds; telling it more often only keeps it busy. */
const FRAME = 16;

export interface Pacer {
  push(this: void, item: unknown): void;
  flush(this: void): void;
}

/** Sends the first item at once and then whatever has come in together, once a frame. */
export function createPacer(send: (item: unknown) => void): Pacer {
  let waiting: unknown[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    if (waiting.length === 0) return;
    const items = waiting;
    waiting = [];
    timer = setTimeout(flush, FRAME);
    for (const item of items) send(item);
  }

  return {
    push(item) {
      waiting.push(item);
      if (!timer) flush();
    },
    flush,
  };
}
