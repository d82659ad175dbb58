import { createLogger } from '#main/log/index.ts';

const log = createLogger('app-window');

export interface Listeners<T> {
  /** The returned function takes this one listener back. */
  add(this: void, listener: (event: T) => void): () => void;
  /** Calls every listener; one that fails keeps no other from hearing. */
  call(this: void, event: T): void;
}

export function createListeners<T>(): Listeners<T> {
  const entries = new Set<{ listener: (event: T) => void }>();
  return {
    add(listener) {
      const entry = { listener };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    call(event) {
      for (const { listener } of entries) {
        try {
          listener(event);
        } catch (err) {
          log.error({ err }, 'A listener of the window failed');
        }
      }
    },
  };
}
