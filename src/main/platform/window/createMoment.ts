import { createListeners } from './createListeners.ts';

/** Something that happens once. Who asks too late is told all the same. */
export interface Moment {
  happen(this: void): void;
  hasHappened(this: void): boolean;
  /** The returned function takes the listener back. */
  listen(this: void, listener: () => void): () => void;
}

export function createMoment(): Moment {
  const listeners = createListeners<void>();
  let happened = false;
  return {
    happen() {
      if (happened) return;
      happened = true;
      listeners.call();
    },
    hasHappened: () => happened,
    listen(listener) {
      if (!happened) return listeners.add(listener);
      const late = createListeners<void>();
      queueMicrotask(late.call);
      return late.add(listener);
    },
  };
}
